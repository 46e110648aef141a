import { MILLISECONDS_IN_SECOND } from "../helpers.ts";
import type { Violations, WorkingHours, WorkResult } from "../types.ts";

/** Journals are read a tenth of a second late or more: the seconds that had begun don't make anybody late. */
export function violationsOf(
  { dateStartedWork: started, dateFinishedWork: finished, workResult }: WorkResult,
  { dayStartTime, dayEndTime, startLate, endEarly }: WorkingHours,
): Violations {
  const isLate = started !== null && started - (started % MILLISECONDS_IN_SECOND) - dayStartTime > startLate;
  // Who leaves at midnight has worked until the end of the day before.
  const isEarly = !!finished && dayEndTime - finished > endEarly;
  return {
    lateness: isLate ? started : null,
    earlyDepartures: isEarly ? finished : null,
    imperfections: workResult < 0 ? -workResult : null,
    overhours: workResult > 0 ? workResult : null,
  };
}
