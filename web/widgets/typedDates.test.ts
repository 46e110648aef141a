import { expect, test } from "vitest";
import { readDate } from "./typedDates.ts";

test.each([
  ["05/07/1995", new Date(1995, 6, 5)],
  ["5.7.1995", new Date(1995, 6, 5)],
  [" 1995-07-05 ", new Date(1995, 6, 5)],
  ["05 07 1995", new Date(1995, 6, 5)],
  ["31/12/2027 23:59", new Date(2027, 11, 31, 23, 59)],
  ["2027-12-31T08:05:30", new Date(2027, 11, 31, 8, 5)],
  ["31/12/27", undefined],
  ["31/02/1995", undefined],
  ["05071995", undefined],
  ["05/07/1995 24:00", undefined],
  ["05/07/1995 or later", undefined],
  ["1995", undefined],
  ["", undefined],
])("%j", (typed, date) => {
  expect(readDate(typed)).toEqual(date);
});
