import { Op } from "sequelize";
import { getRandomId } from "./helpers.ts";

/** What devices that aren't stored have for an id: one of these, or a high one once they are used up. */
const TEMPORARY_IDS = Array.from({ length: 190 }, (_, index) => 260 + index);
const FIRST_HIGH_ID = 1_000_000;

/** Finds the stored rows that have such an id. */
export const withTemporaryId = { id: { [Op.gte]: TEMPORARY_IDS[0] } };

export function temporaryId(taken: ReadonlySet<number>): number {
  const free = TEMPORARY_IDS.filter((id) => !taken.has(id));
  let id = free.at(getRandomId(0, free.length)) ?? FIRST_HIGH_ID;
  while (taken.has(id)) id++;
  return id;
}
