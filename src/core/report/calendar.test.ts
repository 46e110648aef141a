/*
 * Pins down which day keys a span of door times yields when it ends at midnight or is empty.
 */
import { expect, test } from "vitest";
import { daysBetween } from "./calendar.ts";

const DAY = 86_400_000;
const HOUR = 3_600_000;

test("an end at midnight belongs to the day before", () => {
  expect(daysBetween(10 * HOUR, 2 * DAY)).toEqual([0, DAY]);
  expect(daysBetween(10 * HOUR, 2 * DAY + 5 * HOUR)).toEqual([0, DAY, 2 * DAY]);
  expect(daysBetween(DAY, DAY)).toEqual([]);
});
