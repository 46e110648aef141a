/*
 * Checks how ready-made periods are worked out, with a fixed local time as now, so that the
 * results don't depend on the day of the run.
 */
import { expect, test } from "vitest";
import { todayDateTime, wholeDays } from "./templates.ts";

test("whole days end at 59 milliseconds after the last second", () => {
  // Months count from 0, and this is a Sunday, so last week is Monday 17 to Sunday 23 February.
  const secondOfMarch = new Date(2025, 2, 2, 10);
  const last = (key: "yesterday" | "lastWeek" | "lastMonth") => Object.values(wholeDays(key, secondOfMarch));
  expect(last("yesterday")).toEqual([new Date(2025, 2, 1), new Date(2025, 2, 1, 23, 59, 59, 59)]);
  expect(last("lastWeek")).toEqual([new Date(2025, 1, 17), new Date(2025, 1, 23, 23, 59, 59, 59)]);
  expect(last("lastMonth")).toEqual([new Date(2025, 1, 1), new Date(2025, 1, 28, 23, 59, 59, 59)]);
});

test("just after midnight, today is still the day before", () => {
  const toDate = new Date(2025, 2, 1, 23, 58, 10, 7);
  expect(todayDateTime(new Date(2025, 2, 2, 0, 3, 10, 7))).toEqual({
    fromDate: new Date(2025, 2, 1),
    toDate,
  });
});
