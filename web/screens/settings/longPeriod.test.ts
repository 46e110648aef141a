/*
 * Checks that a length splits into the expected parts, and that these add up to its whole days
 * again.
 */
import { expect, test } from "vitest";
import { lengthOf, type Part, partsOf } from "./longPeriod.ts";

const withYears: Part[] = ["days", "months", "years"];

// 371 days are 365 + 6 with years, and 11 * 31 + 30 without.
test.each([
  ["a default that isn't in whole days", 7_889_229_000, withYears, { years: 0, months: 2, days: 29 }],
  ["more than a year", 32_054_400_000, withYears, { years: 1, months: 0, days: 6 }],
  ["the same without years", 32_054_400_000, withYears.slice(0, 2), { months: 11, days: 30 }],
])("%s", (_name, milliseconds, parts, period) => {
  expect(partsOf(milliseconds, parts)).toEqual(period);
  expect(lengthOf(period)).toBe(Math.floor(milliseconds / 86_400_000) * 86_400_000);
});
