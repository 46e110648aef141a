/*
 * Checks which days a list of leave periods marks in a report of four days, with the doors' clock
 * ahead of UTC.
 */
import { expect, test, vi } from "vitest";
import { lockDaysOf } from "./lockDays.ts";

const january = (day: number) => Date.UTC(2024, 0, day);
const [FIRST, SECOND, THIRD, FOURTH] = [january(1), january(2), january(3), january(4)];
const HOUR = 3_600_000;

// The first leave starts at 22:30 UTC on the 1st, which is 00:30 on the 2nd at the doors, so the
// 1st stays free.
test("leave is taken by the day at the doors, as far as the report goes", () => {
  // Two hours east of Greenwich.
  vi.spyOn(Date.prototype, "getTimezoneOffset").mockReturnValue(-120);
  const period = { reasonId: 1, isIncludeReport: true, deleteStatus: 1, status: true };
  const periods = [
    { ...period, dateFrom: FIRST + 22.5 * HOUR, dateTo: Date.UTC(9999, 0, 1) },
    { ...period, reasonId: 2, dateFrom: THIRD, dateTo: THIRD + HOUR },
    { ...period, dateFrom: FIRST, dateTo: FIRST + HOUR, deleteStatus: 2 },
    { ...period, dateFrom: FIRST, dateTo: FIRST + HOUR, isIncludeReport: false },
  ];
  // Reason 2 has no abbreviation, so the 3rd, where the later period wins, shows "-". The endless
  // first period stops at the 4th.
  const lockDays = lockDaysOf(periods as never, new Map([[1, "V"]]), { fromDate: FIRST, toDate: FOURTH });
  expect(Array.from(lockDays, ([day, { abbrev }]) => [day, abbrev])).toEqual([
    [SECOND, "V"],
    [THIRD, "-"],
    [FOURTH, "V"],
  ]);
});
