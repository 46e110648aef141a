import { IdentifierModeFlags } from "./vantelTypes.ts";

/**
 * How controllers keep their cards. Behind the settings the memory is a row of cells, one a card. Beside the code a cell
 * has flags, which are bits with the numbers of `IdentifierModeFlags`, and access: a bit for each time zone, or FF for ever.
 *
 *              0 1 2 3 4 5        6       7
 *   ordinary   code               flags   access    the lowest byte of the code comes first
 *   Wiegand    code               flags   access    the highest byte comes first
 *
 *              0 1 2       3
 *   x2         low code    access                   the lowest byte comes first
 *
 * Nobody else knows these bytes: a kind of controller that keeps cards otherwise gets its layout here.
 */
export interface CardLayout {
  /** The bytes of a cell. */
  readonly cellSize: number;
  /** How many cards fit; 0 as long as the size of the memory isn't known. */
  readonly capacity: number;
  /** By so many low bytes of its code the controller recognises a card. */
  readonly recognisedBytes: number;
  write(card: CardRecord): Uint8Array;
  read(cell: Uint8Array): CardRecord;

  /** Whether the journal and the registers, which have six bytes for a code, begin with the highest. */
  readonly isHighestFirst: boolean;
  /** Of these six, so many low ones count in the journal. */
  readonly journalBytes: number;
}

/** What a controller knows of a card. */
export interface CardRecord {
  /** Six bytes, the highest first. */
  code: Uint8Array;
  /** Cells in x2 mode have none. */
  flags?: number;
  access: number;
}

/** What a passport tells of the cards. */
interface CardFacts {
  memorySizeBits?: number;
  flags?: { isDoubleMode: boolean; isWeigandMode: boolean };
}

/** Where the cells begin. */
export const CARDS_BASE_ADDRESS = 0x00c0;

/** Memories are measured in cells of this size, whatever the size of their own. */
const CARD_SIZE = 8;
const CARD_SIZE_X2 = 4;

const SHORT = 1 << IdentifierModeFlags.SHORT;

type Cells = Pick<CardLayout, "cellSize" | "recognisedBytes" | "write" | "read">;

const ordinary: Cells = {
  cellSize: CARD_SIZE,
  recognisedBytes: 3,
  write: ({ code, flags = 0, access }) =>
    Uint8Array.of(...code.toReversed(), flags | (isShortCode(code) ? SHORT : 0), access),
  read: (cell) => ({ code: cell.subarray(0, 6).toReversed(), flags: cell[6], access: cell[7] ?? 0 }),
};

const wiegand: Cells = {
  cellSize: CARD_SIZE,
  recognisedBytes: 6,
  write: ({ code, flags = 0, access }) => Uint8Array.of(...code, flags, access),
  read: (cell) => ({ code: cell.subarray(0, 6), flags: cell[6], access: cell[7] ?? 0 }),
};

const x2: Cells = {
  cellSize: CARD_SIZE_X2,
  recognisedBytes: 3,
  write: ({ code, access }) => Uint8Array.of(...code.subarray(3).toReversed(), access),
  read: ([low = 0, middle = 0, high = 0, access = 0]) => ({
    code: Uint8Array.of(0, 0, 0, high, middle, low),
    access,
  }),
};

/** The layout of a controller with this passport. */
export function cardLayoutOf({ flags, memorySizeBits = 0 }: CardFacts): CardLayout {
  const { isDoubleMode = false, isWeigandMode = false } = flags ?? {};
  const cells = isDoubleMode ? x2 : isWeigandMode ? wiegand : ordinary;
  const room = Math.max(memorySizeBits * CARD_SIZE - CARDS_BASE_ADDRESS, 0);
  return {
    ...cells,
    capacity: Math.trunc(room / cells.cellSize),
    isHighestFirst: isWeigandMode,
    journalBytes: 3,
  };
}

/** Whether the code has no more than its low three bytes. */
function isShortCode(code: Uint8Array): boolean {
  return code.subarray(0, 3).every((byte) => byte === 0);
}
