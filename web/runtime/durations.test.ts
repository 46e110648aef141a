/*
 * Pins down how milliseconds become clock texts, parts of a long period and lists of midnights.
 * The days are built in UTC, so the time zone of the machine has no say.
 */
import { describe, expect, test } from "vitest";
import { CreateCalendar, millisecondsToTime, millisecondsToTime2 } from "./durations.ts";

test.each([
  [3_723_000, { hr: "01", min: "02", sec: "03" }],
  [450_000_000, { hr: "125", min: "00", sec: "00" }],
  [32_399_900, { hr: "09", min: "00", sec: "00" }],
])("a duration of %i ms", (milliseconds, clock) => {
  expect(millisecondsToTime2(milliseconds)).toEqual(clock);
});

test("a time of day, and the parts of a long period", () => {
  expect(millisecondsToTime(28_800_000)).toEqual({ hr: "08", min: "00", sec: "00" });
  // The period is a little over 91 days: two months of 31 leave 29.
  expect(millisecondsToTime(7_889_229_000, true)).toMatchObject({ year: 0, month: 2, day: 29 });
  expect(millisecondsToTime(86_400_000, true)).toMatchObject({ year: 0, month: 0, day: 1, hr: 24 });
});

describe("the days of a report", () => {
  const at = (day: number, hours = 0) => Date.UTC(2025, 0, day, hours);

  // The end is excluded: the 3rd counts at 23:00 but not at its midnight.
  test.each([
    [at(1), at(3, 23), [1, 2, 3]],
    [at(1), at(3), [1, 2]],
    [at(1), at(1), []],
    [at(1, 23), at(2), [1]],
    [at(3), at(1), []],
  ])("from %i to %i", (start, end, days) => {
    expect(CreateCalendar(start, String(end))).toEqual(days.map((day) => at(day)));
  });

  test("end with what isn't a time", () => {
    expect(CreateCalendar("", "x")).toEqual([]);
  });
});
