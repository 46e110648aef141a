/* People and cards are switched off, switched on or removed. */

export const REMOVED = 2;

const tints = ["tr-danger", "tr-success", "tr-offline"];

/** The class of their rows. */
export function stateTint(state: number | null): string {
  return tints[state ?? -1] ?? "";
}
