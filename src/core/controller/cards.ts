import { type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { cardSize } from "./cardCells.ts";
import { CARDS_BASE_ADDRESS, SETTINGS_BLOCK, writeMemory } from "./memory.ts";
import type { Line } from "./types.ts";

/** Card cells that one command writes. */
export const CARDS_MAX_WRITE = 4;

/** A cleared cell consists of it. */
const BLANK = 0x55;

const MOST_ATTEMPTS = 6;

/** Clears as many cells as `count` says, from the first one on. `progress` is told of every few. */
export async function clearIdentifiers(
  idOnBus: number | null,
  header: number,
  isDoubleMode: boolean,
  hasTwoBanks: boolean,
  count: number,
  progress: { update(cells: number): void } | undefined,
  line: Line,
): Promise<BasicResponse<undefined>> {
  const size = cardSize(isDoubleMode);
  let cleared = 0;
  let attempts = 0;
  while (cleared < count) {
    const cells = Math.min(CARDS_MAX_WRITE, count - cleared);
    if (await clear(idOnBus, header, hasTwoBanks, cleared * size, cells * size, line)) {
      cleared += cells;
      attempts = 0;
      progress?.update(cells);
    } else if (++attempts === MOST_ATTEMPTS) return failure("ERROR", "CLEAR_CONTROLLER_IDS_PROC_DONE_ERROR");
  }
  return ok("CLEAR_CONTROLLER_IDS_PROC_DONE_OK");
}

/** Clears the cell that begins so many bytes behind the first one. */
export async function clearIdentifierByAddres(
  idOnBus: number | null,
  header: number,
  isDoubleMode: boolean,
  hasTwoBanks: boolean,
  offset: number,
  line: Line,
): Promise<BasicResponse<undefined>> {
  const isCleared = await clear(idOnBus, header, hasTwoBanks, offset, cardSize(isDoubleMode), line);
  return isCleared
    ? ok("CLEAR_CONTROLLER_ID_PROC_DONE_OK")
    : failure("ERROR", "CLEAR_CONTROLLER_ID_PROC_DONE_ERROR");
}

/** A failure in one bank doesn't keep the other from being cleared. */
async function clear(
  idOnBus: number | null,
  header: number,
  hasTwoBanks: boolean,
  offset: number,
  size: number,
  line: Line,
): Promise<boolean> {
  const address = CARDS_BASE_ADDRESS + offset;
  const blanks = new Uint8Array(size).fill(BLANK);
  const results: BasicResponse[] = [];
  for (const bank of hasTwoBanks ? [0, 1] : [0])
    results.push(await writeMemory(idOnBus, header, SETTINGS_BLOCK, bank, address, blanks, line));
  return results.every(isOk);
}
