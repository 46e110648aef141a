import { DIRECTION } from "./generalType.ts";
import { getClearMillisecondsFromDate, MILLISECONDS_IN_DAY } from "./helpers.ts";
import type { Pass } from "./types.ts";

/** An absence: between an exit and an entry, as times of day. Null stands for the beginning or the end of the day. */
export interface Gap {
  exit: number | null;
  entry: number | null;
}

/**
 * All absences of one day, in their order. Of several exits in a row the last one begins an absence, and of several
 * entries the last one ends it. Before the first exit only the first pass counts.
 */
export function gapsOf(passes: readonly Pick<Pass, "time" | "direction">[]): Gap[] {
  const gaps: Gap[] = [];
  let current: Gap = { exit: null, entry: null };
  for (const [index, { time, direction }] of passes.entries()) {
    const timeOfDay = getClearMillisecondsFromDate(time);
    if (direction === DIRECTION.IN) {
      if (current.exit !== null || index === 0) current.entry = timeOfDay;
    } else {
      if (current.entry !== null) gaps.push(current);
      current = { exit: timeOfDay, entry: null };
    }
  }
  if (passes.length > 0) gaps.push(current);
  return gaps;
}

/** Who works by night is off duty during the longest absence of the day. */
export function offDutyGap(passes: readonly Pick<Pass, "time" | "direction">[]): Gap | undefined {
  return longestOf(gapsOf(passes));
}

/** Of several that are equally long the first one counts. */
export function longestOf(gaps: readonly Gap[]): Gap | undefined {
  return gaps.toSorted((first, second) => gapLength(second) - gapLength(first))[0];
}

export function gapLength({ exit, entry }: Gap): number {
  return (entry ?? MILLISECONDS_IN_DAY) - (exit ?? 0);
}
