import { DIRECTION } from "../generalType.ts";
import { type Gap, gapLength, gapsOf, longestOf } from "../offDutyGap.ts";
import type { Pass } from "../types.ts";

/**
 * Who has no working hours works by night on a day if the longest absence of that day, or of the next, began with a
 * leaving. The days come with the passes in all zones.
 */
export function isWorkedByNight(
  before: readonly Pass[],
  day: readonly Pass[],
  next: readonly Pass[],
): boolean {
  const gaps = gapsOf(day);
  const sleptAtHome = wasAwayBetween(before, day);
  const sleepsAtHome = wasAwayBetween(day, next);
  // Who comes in the evening to work by night is there at midnight. Otherwise a badge was forgotten.
  const hasForgotten = day.at(-1)?.direction === DIRECTION.IN && (sleepsAtHome || next.length === 0);
  if (sleptAtHome && hasForgotten) return false;
  return endsShift(sleptAtHome ? withOneNight(gaps) : gaps) || (!sleepsAtHome && endsShift(gapsOf(next)));
}

function endsShift(gaps: readonly Gap[]): boolean {
  const absence = longestOf(gaps);
  return absence !== undefined && absence.exit !== null;
}

/**
 * At midnight somebody was in no zone if they came to each of them afterwards, or had left each before. Either is
 * enough, since people forget to badge.
 */
function wasAwayBetween(evening: readonly Pass[], morning: readonly Pass[]): boolean {
  return isFirstInEachZone(morning, DIRECTION.IN) || isFirstInEachZone(evening.toReversed(), DIRECTION.OUT);
}

function isFirstInEachZone(passes: readonly Pass[], direction: number): boolean {
  const zones = new Set<number>();
  for (const pass of passes) {
    if (pass.direction !== direction && !zones.has(pass.entityId)) return false;
    zones.add(pass.entityId);
  }
  return zones.size > 0;
}

/** Who was away at midnight slept at home: the absences at both ends of the day count as one, which no leaving began. */
function withOneNight(gaps: readonly Gap[]): Gap[] {
  const evening = gaps.at(-1);
  if (evening?.entry !== null) return [...gaps];
  const [morning] = gaps;
  const hasMorning = morning !== undefined && morning !== evening && morning.exit === null;
  const entry = (hasMorning ? gapLength(morning) : 0) + gapLength(evening);
  return [{ exit: null, entry }, ...gaps.slice(hasMorning ? 1 : 0, -1)];
}
