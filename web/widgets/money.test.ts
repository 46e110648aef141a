/*
 * Checks that typed amounts are read as meant, and refused where "250.500" could be thousands or a
 * fraction.
 */
import { expect, test } from "vitest";
import { moneyText, readMoney } from "./money.ts";

test.each([
  ["1 234,50", "1,234.50"],
  ["1\u00a0234,5", "1,234.50"],
  ["1,234.50", "1,234.50"],
  ["1.234,50", "1,234.50"],
  ["1,234", "1,234.00"],
  ["1234567.8", "1,234,567.80"],
  ["0", "0.00"],
  ["12,34,567", undefined],
  ["1234.567", undefined],
  ["250.500", undefined],
  ["0,500", undefined],
  ["1.234.567", "1,234,567.00"],
  ["1,234.50 a month", undefined],
  ["-5", undefined],
  ["", undefined],
])("%j is %j", (typed, expected) => {
  const amount = readMoney(typed);
  // Refused input stays undefined, because `moneyText` would turn it into "NaN".
  expect(amount === undefined ? undefined : moneyText(amount)).toBe(expected);
});
