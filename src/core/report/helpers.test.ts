/*
 * Checks on fixed numbers how the report helpers reckon days, round durations and drop repeated
 * values.
 */
import { expect, test } from "vitest";
import { createDayKey, millisecondsToTime, onlyUnique, sortEventByDate } from "./helpers.ts";

test("each moment of a day has the day's key", () => {
  const day = Date.UTC(2024, 2, 5);
  expect([day, day + 86_399_999, day - 1].map(createDayKey)).toEqual([day, day, day - 86_400_000]);
  const [first, second, third] = [day, day - 1, day + 1].map((time) => ({ time }));
  expect([...sortEventByDate([first, second, third] as { time: number }[])]).toEqual([
    [day, [first, third]],
    [day - 86_400_000, [second]],
  ]);
});

// Rounding comes before the split, so it carries upwards: 3,599,700 ms become 3600 s and thus a
// full hour, not 59 minutes and 60 seconds.
test("a duration is told in whole seconds", () => {
  const parts = [90_061_000, 3_599_700, 59_500, 1500, 0].map((time) =>
    Object.values(millisecondsToTime(time)),
  );
  expect(parts).toEqual([
    [25, 1, 1],
    [1, 0, 0],
    [0, 1, 0],
    [0, 0, 2],
    [0, 0, 0],
  ]);
});

// The comparison is strict, so the text "1" stays beside the number 1.
test("of equal values the first is kept", () => {
  expect([3, 1, 3, "1", 2, 1].filter(onlyUnique)).toEqual([3, 1, "1", 2]);
});
