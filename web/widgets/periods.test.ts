/*
 * Checks the presets against fixed local dates, so the results do not depend on the day of the
 * run. One table pins the start and end of the presets for a Wednesday in March, and the later
 * tests cover the week of a Sunday and the way back from dates to a key.
 */
import { describe, expect, test } from "vitest";
import { detectPeriod, periodKeys, periodOf } from "./periods.ts";

/** 10:30 on a Wednesday. */
const now = new Date(2025, 2, 12, 10, 30);

/**
 * Prints local date parts down to the millisecond, with month and day unpadded. An undefined date
 * stays undefined, which is how the table writes an open end.
 */
function text(date: Date | undefined): string | undefined {
  return (
    date &&
    `${date.getFullYear()}-${date.getMonth() + 1}-${date.getDate()} ${date.toLocaleTimeString("en-GB")}.${date.getMilliseconds()}`
  );
}

test.each([
  ["hour", "2025-3-12 09:30:00.0", undefined],
  ["day", "2025-3-11 10:30:00.0", undefined],
  ["today", "2025-3-12 00:00:00.0", "2025-3-12 23:59:59.999"],
  ["yesterday", "2025-3-11 00:00:00.0", "2025-3-11 23:59:59.999"],
  ["thisWeek", "2025-3-10 00:00:00.0", "2025-3-12 23:59:59.999"],
  ["lastWeek", "2025-3-3 00:00:00.0", "2025-3-9 23:59:59.999"],
  ["thisMonth", "2025-3-1 00:00:00.0", "2025-3-12 23:59:59.999"],
  ["lastMonth", "2025-2-1 00:00:00.0", "2025-2-28 23:59:59.999"],
  ["thisQuarter", "2025-1-1 00:00:00.0", "2025-3-12 23:59:59.999"],
  ["lastQuarter", "2024-10-1 00:00:00.0", "2024-12-31 23:59:59.999"],
  ["thisYear", "2025-1-1 00:00:00.0", "2025-3-12 23:59:59.999"],
  ["lastYear", "2024-1-1 00:00:00.0", "2024-12-31 23:59:59.999"],
])("%s runs from %s to %s", (key, from, to) => {
  const period = periodOf(key, false, now);
  expect([text(period?.fromDate), text(period?.toDate)]).toEqual([from, to]);
  expect(periodOf(key, true, now)).toEqual({ fromDate: period?.fromDate });
});

// Sunday is day 0 for JavaScript, so plain subtraction would start the week on the wrong side.
test("the week of a Sunday began six days before", () => {
  expect(text(periodOf("thisWeek", false, new Date(2025, 2, 16))?.fromDate)).toBe("2025-3-10 00:00:00.0");
});

describe("the preset of given dates", () => {
  const monday = new Date(2025, 2, 10, 9);
  const at = (hours: number, minutes = 0, seconds = 0) =>
    new Date(2025, 2, 10, hours, minutes, seconds).getTime();

  // A start 30 seconds off still matches, 90 seconds does not. On this Monday "thisWeek" has the
  // same dates as "today", and the earlier key wins.
  test.each([
    ["today", at(0), at(23, 59, 59)],
    ["today", at(0, 0, 30), at(23, 59, 59)],
    ["free", at(0, 1, 30), at(23, 59, 59)],
    ["today", at(0), undefined],
  ])("%s", (key, from, to) => {
    expect(detectPeriod(from, to, false, monday)).toBe(key);
  });

  test("in real time only the start counts", () => {
    // 08:00 is one hour before the given 09:00. The end of 01:00 lies before the start and is
    // ignored.
    expect(detectPeriod(at(8), at(1), true, monday)).toBe("hour");
    expect(periodKeys(true)).toEqual(["hour", "day", "today", "free"]);
  });
});
