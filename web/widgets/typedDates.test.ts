/*
 * Checks which typed texts become a date or a time of day, and that others give undefined.
 */
import { expect, test } from "vitest";
import { readDate, readTime } from "./typedDates.ts";

// Months count from 0, so 6 is July. Seconds are dropped, and a bad time such as 24:00 spoils the
// whole date.
test.each([
  ["05/07/1995", new Date(1995, 6, 5)],
  ["5.7.1995", new Date(1995, 6, 5)],
  [" 1995-07-05 ", new Date(1995, 6, 5)],
  ["05 07 1995", new Date(1995, 6, 5)],
  ["31/12/2027 23:59", new Date(2027, 11, 31, 23, 59)],
  ["2027-12-31T08:05:30", new Date(2027, 11, 31, 8, 5)],
  ["31.12.2027 18.30", new Date(2027, 11, 31, 18, 30)],
  ["31.12.2027 805", new Date(2027, 11, 31, 8, 5)],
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

// "805" can't be split as 80 and 5, since joined minutes need two digits; it is read as 8 and 05.
test.each([
  ["8:05", 8, 5],
  ["18.30", 18, 30],
  ["1800", 18, 0],
  ["805", 8, 5],
  ["18", 18, 0],
])("%j is a time of day", (typed, hours, minutes) => {
  expect(readTime(typed)).toEqual(new Date(2000, 0, 1, hours, minutes));
});

// "180" can only be split as 1 and 80, and 80 minutes are too many.
test.each(["24:00", "8:60", "180", "8 pm", "18000", ""])("%j is no time of day", (typed) => {
  expect(readTime(typed)).toBeUndefined();
});
