import { DIRECTION } from "../generalType.ts";
import { MILLISECONDS_IN_DAY } from "../helpers.ts";
import { type Gap, gapLength, gapsOf, longestOf } from "../offDutyGap.ts";
import type { Pass } from "../types.ts";

/**
 * Who has no working hours works by night on a day if the longest absence of that day, or of the next, began with a
 * leaving. Both days come with the passes in all zones.
 */
export function isWorkedByNight(day: readonly Pass[], next: readonly Pass[]): boolean {
  return endsShift(day) || (!wasAwayAtMidnight(next) && endsShift(next));
}

function endsShift(passes: readonly Pass[]): boolean {
  const gaps = gapsOf(passes);
  const absence = longestOf(wasAwayAtMidnight(passes) ? withOneNight(gaps) : gaps);
  return absence !== undefined && absence.exit !== null;
}

/** The first pass in every zone is an entry. */
function wasAwayAtMidnight(passes: readonly Pass[]): boolean {
  const zones = new Set<number>();
  for (const { entityId, direction } of passes) {
    if (direction === DIRECTION.OUT && !zones.has(entityId)) return false;
    zones.add(entityId);
  }
  return zones.size > 0;
}

/** Who was away at midnight slept at home: the absences at both ends of the day count as one, which no leaving began. */
function withOneNight(gaps: readonly Gap[]): Gap[] {
  const [morning, ...others] = gaps;
  const evening = others.at(-1);
  if (!morning || evening?.entry !== null) return [...gaps];
  const night = { exit: null, entry: (morning.entry ?? MILLISECONDS_IN_DAY) + gapLength(evening) };
  return [night, ...others.slice(0, -1)];
}
