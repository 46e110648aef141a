import { createDayKey, MILLISECONDS_IN_DAY } from "./helpers.ts";

/** Reports are worked out day by day: one over all time would stop the server. */
export const LONGEST_REPORT_IN_DAYS = 3660;

/** The furthest that a date can be from 1970. */
const LATEST_DATE = 100_000_000 * MILLISECONDS_IN_DAY;

/** The period of a report, in door times. */
export interface Period {
  fromDate: number;
  toDate: number;
}

export function isReportable({ fromDate, toDate }: Period): boolean {
  return (
    Math.max(Math.abs(fromDate), Math.abs(toDate)) <= LATEST_DATE &&
    Math.abs(toDate - fromDate) <= LONGEST_REPORT_IN_DAYS * MILLISECONDS_IN_DAY
  );
}

/** The days that two door times touch, by their keys. An end at midnight doesn't touch the day that begins then. */
export function daysBetween(from: number, to: number): number[] {
  const days: number[] = [];
  for (let day = createDayKey(from); day <= createDayKey(to - 1); day += MILLISECONDS_IN_DAY) days.push(day);
  return days;
}
