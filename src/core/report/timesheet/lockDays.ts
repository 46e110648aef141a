import { DELETED, type EmployeesLockModeRow } from "../../../models/employeesLockMode.ts";
import { daysBetween, type Period } from "../calendar.ts";
import { createDayKey, doorTimeOf, MILLISECONDS_IN_DAY } from "../helpers.ts";
import type { LockDay } from "../types.ts";

/**
 * The days of leave between two door times, with the abbreviation of the reason. An hour takes the whole day, and of two
 * periods on one day the later in the list counts.
 */
export function lockDaysOf(
  periods: readonly EmployeesLockModeRow[],
  abbreviations: ReadonlyMap<number, string>,
  { fromDate, toDate }: Period,
): Map<number, LockDay> {
  const lockDays = new Map<number, LockDay>();
  const end = createDayKey(toDate) + MILLISECONDS_IN_DAY;
  for (const { dateFrom, dateTo, reasonId, isIncludeReport, deleteStatus } of periods) {
    if (!isIncludeReport || deleteStatus === DELETED) continue;
    const abbrev = abbreviations.get(reasonId) ?? "-";
    const from = Math.max(doorTimeOf(dateFrom), createDayKey(fromDate));
    for (const day of daysBetween(from, Math.min(doorTimeOf(dateTo), end)))
      lockDays.set(day, { abbrev, isLockMode: true });
  }
  return lockDays;
}
