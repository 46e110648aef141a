import { type BasicResponse, failure, ok } from "../../utils/response.ts";
import { type CardLayout, cardLayoutOf } from "../cardLayout.ts";
import { toHexString } from "../helpers.ts";
import { ACCESS_TYPE_SOURCE, type AccessTypeSource } from "../identifierClass.ts";
import { IdentifierModeFlags } from "../vantelTypes.ts";

/** Cards are cleared with the first of these; the others are in cells that were never written. */
const EMPTY = [0x55, 0x00, 0xff];

interface CardInfo {
  /** Six bytes. */
  code: Uint8Array;
  /** The access byte. */
  timezones: number;
  /** Cells in x2 mode have none. */
  flags?: number;
}

/** A card read back from a controller, as our tables have it. */
interface StoredCard extends CardAccess {
  /** Twelve hexadecimal digits, and the last six of them: older rows have no more. */
  number: string;
  shortNumber: string;
  modeType: number;
  access: number;
}

/** A card as it was found in a controller. */
export interface CardInCell extends Omit<StoredCard, "modeType"> {
  /** All that the cell has of the number. The controller may recognise the card by less. */
  longNumber: string;
  /** Some cells don't tell it. */
  modeType: number | undefined;
}

interface CardAccess {
  active: 0 | 1;
  accessTypeSource: AccessTypeSource;
  activePeriodMask: number;
}

/** Reads a card cell. Wherever the lowest byte comes first only three count; Wiegand codes come out reversed. */
export function parseCardInfo(
  raw: Uint8Array,
  isDoubleMode: boolean,
  isWeigandMode: boolean,
): BasicResponse<CardInfo> {
  const layout = cardLayoutOf({ flags: { isDoubleMode, isWeigandMode } });
  if (raw.length < layout.cellSize)
    return failure("ERROR_INVALID_PARAMETER", "Given array is not a valid representation of card");
  const { code, flags, access } = layout.read(raw);
  const isReversed = isWeigandMode && !isDoubleMode;
  return ok("Parse Card Successfully", {
    code: isReversed ? code.toReversed() : Uint8Array.of(0, 0, 0, ...code.subarray(3)),
    timezones: access,
    flags,
  });
}

/** Null for a cell that holds no card. */
export function parseCardMemoryCell(
  raw: Uint8Array | null | undefined,
  isDoubleMode: boolean,
  isWeigandMode: boolean,
): StoredCard | null {
  const card = readCard(raw, cardLayoutOf({ flags: { isDoubleMode, isWeigandMode } }));
  if (!card) return null;
  const { longNumber, modeType = IdentifierModeFlags.SHORT, ...stored } = card;
  return { ...stored, modeType };
}

/** Null for a cell that holds no card. */
export function readCard(raw: Uint8Array | null | undefined, layout: CardLayout): CardInCell | null {
  const cell = raw?.subarray(0, layout.cellSize);
  if (!cell || cell.length < layout.cellSize || isEmptyCardCell(cell)) return null;
  const { code, flags, access } = layout.read(cell);
  if (isInvalidCardCode(code)) return null;
  const longNumber = toHexString(code).toUpperCase();
  return {
    number: longNumber.slice(-2 * layout.recognisedBytes).padStart(longNumber.length, "0"),
    shortNumber: longNumber.slice(-6),
    longNumber,
    modeType: flags === undefined ? undefined : modeOf(flags),
    access,
    ...accessByteToAccessRules(access),
  };
}

export function isEmptyCardCell(raw: Uint8Array): boolean {
  return EMPTY.some((blank) => raw.every((byte) => byte === blank));
}

/** Codes that no card has, in all six bytes or in the low three. */
export function isInvalidCardCode(code: Uint8Array): boolean {
  return [0x00, 0xff].some((blank) => code.subarray(-3).every((byte) => byte === blank));
}

function accessByteToAccessRules(access: number): CardAccess {
  const { NEVER, SCHEDULE, EVER } = ACCESS_TYPE_SOURCE;
  const accessTypeSource = access === 0 ? NEVER : access === 0xff ? EVER : SCHEDULE;
  return { active: access === 0 ? 0 : 1, accessTypeSource, activePeriodMask: access };
}

function modeOf(flags: number): number {
  const { BLOCKING, FUNCTIONAL, SHORT } = IdentifierModeFlags;
  return [BLOCKING, FUNCTIONAL].find((mode) => flags & (1 << mode)) ?? SHORT;
}

/** Whether the validity of a card has ended. A time of 0, or none at all, never comes. */
export function isCardExpired({ validTo }: { validTo?: number | string | null }): boolean {
  const end = Number(validTo);
  return end > 0 && Number.isFinite(end) && end < Date.now();
}
