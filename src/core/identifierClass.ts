import { type CardRecord, cardLayoutOf } from "./cardLayout.ts";
import { IdentifierModeFlags } from "./vantelTypes.ts";

/** When a card opens a door. */
export const ACCESS_TYPE_SOURCE = { NEVER: "never", SCHEDULE: "schedule", EVER: "ever" } as const;

export type AccessTypeSource = (typeof ACCESS_TYPE_SOURCE)[keyof typeof ACCESS_TYPE_SOURCE];

/**
 * The words of stored rules. People and departments have one rule for all zones ("allow") or one for each ("entity");
 * people, and single rules of theirs, can follow the department.
 */
export const TypeAccess = {
  ...ACCESS_TYPE_SOURCE,
  ALLOW: "allow",
  ENTITY: "entity",
  DEPARTMENT: "department",
} as const;

export interface AccessRule {
  accessTypeSource?: string | null;
  /** In a schedule bit k stands for the time zone in slot k. */
  activePeriodMask?: number | null;
}

/** Stored databases have this key with a Cyrillic letter in its middle. */
export const BLOCKED = "blo\u0441ked";

export interface StatusFlags {
  /** The card stays in the controller and opens nothing. */
  [BLOCKED]?: boolean;
  /** Its cell is to be cleared. */
  delete?: boolean;
}

/** What is read of a stored identifier; the rest travels along. */
export interface Identifier {
  /** Hexadecimal digits, two a byte and six bytes at most. */
  number: string;
  /** The number of one flag of `IdentifierModeFlags`. */
  modeType?: number | null;
  active?: number | null;
  validFrom?: number | null;
  validTo?: number | null;
  accessDenied?: boolean;
}

/* The flags of a card cell: bits with the numbers of the modes. */
const FUNCTIONAL = 1 << IdentifierModeFlags.FUNCTIONAL;
const BLOCKING = 1 << IdentifierModeFlags.BLOCKING;

const CODE_SIZE = 6;

/** A card with its access to one controller, as that controller stores it. */
export class IdentifierClass<Fields extends Identifier = Identifier> {
  readonly props: Omit<Fields, "number"> & {
    number: { string: string; bytes: Uint8Array | undefined };
    modeType: number;
    accessDenied: boolean;
  };

  constructor(
    fields: Fields,
    readonly accessRules: AccessRule,
    readonly statusFlag: StatusFlags = {},
  ) {
    this.props = {
      ...fields,
      number: { string: fields.number, bytes: codeOf(fields.number) },
      modeType: fields.modeType || IdentifierModeFlags.SHORT,
      accessDenied: fields.accessDenied ?? isDenied(fields),
    };
  }

  /** The same card as it is now: its validity can have begun or ended since the object was made. */
  renewed(statusFlag = this.statusFlag): IdentifierClass<Fields> {
    const { number, modeType, accessDenied, ...fields } = this.props;
    const stored = { ...fields, modeType, number: number.string } as unknown as Fields;
    return new IdentifierClass(stored, this.accessRules, statusFlag);
  }

  /** What a controller is told of it. Throws when the number gives no code: a part of it would admit another card. */
  get record(): CardRecord {
    const { string, bytes: code } = this.props.number;
    if (!code) throw new Error(`No card has the number [${string}]`);
    const { access } = this;
    return { code, flags: this.modeFlags(access), access };
  }

  /** Its cell in a controller with these modes. */
  getRaw(isWeigandMode = false, isDoubleMode = false): Uint8Array {
    return cardLayoutOf({ flags: { isDoubleMode, isWeigandMode } }).write(this.record);
  }

  /** The access byte. With 0 the door doesn't open for the card. */
  get access(): number {
    if (this.props.accessDenied || this.statusFlag[BLOCKED]) return 0;
    const { accessTypeSource, activePeriodMask } = this.accessRules;
    if (accessTypeSource === ACCESS_TYPE_SOURCE.EVER) return 0xff;
    return accessTypeSource === ACCESS_TYPE_SOURCE.SCHEDULE ? (activePeriodMask ?? 0) & 0xff : 0;
  }

  private modeFlags(access: number): number {
    const { modeType } = this.props;
    if (modeType === IdentifierModeFlags.FUNCTIONAL) return FUNCTIONAL;
    return modeType === IdentifierModeFlags.BLOCKING && access !== 0 ? BLOCKING : 0;
  }
}

/** Six bytes, the highest first. */
function codeOf(number: string): Uint8Array | undefined {
  if (!/^([\da-f]{2}){1,6}$/i.test(number)) return undefined;
  return Uint8Array.from(Buffer.from(number.padStart(2 * CODE_SIZE, "0"), "hex"));
}

/** Whether the card opens nothing now, whatever its owner may do. */
export function isDenied({ active, validFrom, validTo }: Identifier): boolean {
  const now = Date.now();
  return active === 0 || (!!validFrom && now <= validFrom) || (!!validTo && now >= validTo);
}
