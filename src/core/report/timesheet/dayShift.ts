import { getClearMillisecondsFromDate } from "../helpers.ts";
import type { IsWorkZone, MeasuredDay, Pass, WorkingHours } from "../types.ts";
import { dayRecord, type PresenceByDay } from "./dayRecord.ts";
import { overlap, type Span } from "./lunch.ts";

/**
 * One day of a department that works by day. The lunch leaves the hours worked and the hours due. Where only work zones
 * count, what was worked is the time in them.
 */
export function dayShiftDay(
  passes: readonly Pass[],
  { dayStartTime, dayEndTime }: WorkingHours,
  { isWorkZone, lunch }: { isWorkZone?: IsWorkZone; lunch?: Span },
): MeasuredDay {
  const presence = dayRecord(passes, { isWorkZone });
  const record = lunch ? withoutLunch(presence, lunch) : presence;
  const due = dayEndTime - dayStartTime - (lunch ? lunch.to - lunch.from : 0);
  return {
    record,
    work: {
      dateStartedWork: timeOfDay(record.firstEventTime),
      dateFinishedWork: timeOfDay(record.lastEventTime),
      workResult: (isWorkZone ? record.stricly : record.floating) - due,
    },
  };
}

function withoutLunch(record: PresenceByDay, lunch: Span): PresenceByDay {
  const { firstEventTime, lastEventTime, firstEventInsideTime, lastEventOutsideTime } = record;
  const lunchWithin = (first: number | null = null, last: number | null = null) => {
    const [from, to] = [timeOfDay(first), timeOfDay(last)];
    return from === null || to === null ? 0 : overlap(lunch, { from, to });
  };
  return {
    ...record,
    floating: record.floating - lunchWithin(firstEventTime, lastEventTime),
    stricly: record.stricly - lunchWithin(firstEventInsideTime, lastEventOutsideTime),
  };
}

function timeOfDay(time: number | null): number | null {
  return time === null ? null : getClearMillisecondsFromDate(time);
}
