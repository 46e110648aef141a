/*
 * Checks how the passes of a day become times and stays, and how several days become ranges. The
 * days are written as short texts of passes, in which a number after the time is the zone and zone
 * 1 is meant without it. By day the results are door times, by night the arrival and departure are
 * times of day, while the stays remain door times in both.
 */
import { expect, test } from "vitest";
import { passesOf, timeOfDay } from "../../../../test/support/passes.ts";
import { createDateHistoryByEvents, createRangeByEvents } from "./dayHistory.ts";

const DAY = Date.UTC(2024, 2, 5);
const at = timeOfDay;

function historyOf(passes: string, isNight: boolean, date = DAY) {
  return createDateHistoryByEvents({ passes: passes ? passesOf(date, passes) : [], date, isNight });
}

test("without a pass there are neither times nor periods", () => {
  const times = { firstEventTime: null, lastEventTime: null };
  const own = { firstEventInsideTime: null, lastEventOutsideTime: null };
  for (const isNight of [false, true])
    expect(historyOf("", isNight)).toEqual({ ...times, ...own, periodsByEntity: {} });
});

test("by day, a stay lasts from an entry to the next exit from the same zone", () => {
  // The first exit has no entry before it and the last entry no exit after it, so neither makes a
  // stay, though both count as first and last event.
  expect(historyOf("out 08:00, in 09:00 3, out 12:00 3, in 13:00", false)).toEqual({
    firstEventTime: DAY + at("08:00"),
    lastEventTime: DAY + at("13:00"),
    firstEventInsideTime: DAY + at("09:00"),
    lastEventOutsideTime: DAY + at("12:00"),
    periodsByEntity: { 3: [[DAY + at("09:00"), DAY + at("12:00")]] },
  });
  // The entry to zone 4 takes the place of the open one to zone 3, so the exit from zone 3 finds
  // no entry to match and both stays are lost.
  expect(historyOf("in 09:00 3, in 10:00 4, out 12:00 3", false).periodsByEntity).toEqual({});
});

// In the last row both absences, from 06:00 to 12:00 and from 14:00 to 20:00, last six hours, and
// the earlier one is expected.
test.each<[passes: string, arrival: string | null, departure: string | null]>([
  ["out 07:00, in 20:00", "20:00", "07:00"],
  ["in 08:00", "08:00", null],
  ["out 07:00", null, "07:00"],
  ["in 00:00", null, null],
  ["out 06:00, in 12:00, out 14:00, in 20:00", "12:00", "06:00"],
])("by night, the longest absence of %s tells who came and left when", (passes, arrival, departure) => {
  // A null has to stay null here, as it stands for a time that isn't there.
  const [from, to] = [arrival, departure].map((time) => time && at(time));
  expect(historyOf(passes, true)).toMatchObject({
    firstEventTime: from,
    firstEventInsideTime: from,
    lastEventTime: to,
    lastEventOutsideTime: to,
  });
});

test("who works by night is there when the day begins and ends, unless the pass is left out", () => {
  const midnight = DAY + 86_400_000;
  expect(historyOf("out 07:00, in 20:00 2", true).periodsByEntity).toEqual({
    1: [[DAY, DAY + at("07:00")]],
    2: [[DAY + at("20:00"), midnight]],
  });
  // The first and the last pass of the day are in zone 2, which isn't counted. The passes of zone
  // 1 at 07:00 and 20:00 mustn't be stretched to midnight in their place, because the ends of the
  // day are judged by all passes.
  const passes = passesOf(DAY, "out 06:00 2, out 07:00, in 20:00, in 21:00 2");
  const day = { passes, date: DAY, isNight: true, workZones: [1] };
  expect(createDateHistoryByEvents(day).periodsByEntity).toEqual({});
});

test("the ranges over several days are those of the times of day", () => {
  const ranges = (isNight: boolean, ...days: string[]) =>
    createRangeByEvents(days.map((passes, n) => historyOf(passes, isNight, DAY + n * 86_400_000)));
  const byDay = ["in 08:00, out 17:00", "in 08:30, out 18:20", "in 09:10, out 17:40"];
  // Work lasts from the latest arrival, 09:10 or 33,000,000, to the earliest departure, 17:00 or
  // 61,200,000.
  expect(ranges(false, ...byDay).strickly).toEqual({
    enters: [28_800_000, 33_000_000],
    exits: [61_200_000, 66_000_000],
    work: [33_000_000, 61_200_000],
  });
  // Work runs from 21:00 over midnight to 06:30, so its start is the greater number. Both kinds of
  // ranges agree, since by night they are taken from the same two times.
  const byNight = { enters: [72_000_000, 75_600_000], exits: [23_400_000, 25_200_000] };
  const strickly = { ...byNight, work: [75_600_000, 23_400_000] };
  expect(ranges(true, "out 07:00, in 20:00", "out 06:30, in 21:00")).toEqual({
    strickly,
    floating: strickly,
  });
  const none = [null, null];
  // A lone entry is the first and the last event at once, so it also serves as departure in the
  // floating ranges, whereas the strict ones find no exit.
  expect(ranges(false, "in 08:00")).toEqual({
    strickly: { enters: [at("08:00"), at("08:00")], exits: none, work: [at("08:00"), null] },
    floating: {
      enters: [at("08:00"), at("08:00")],
      exits: [at("08:00"), at("08:00")],
      work: [at("08:00"), at("08:00")],
    },
  });
});
