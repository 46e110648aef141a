/*
 * Checks what the shift classes make of door passes written as short texts such as "in 08:00, out
 * 17:00". `recordsOf` places the texts on consecutive days, runs a shift for one person and takes
 * that person's day records out of the result; `recordOf` keeps the first. The tables then compare
 * durations as hours and minutes. Day and night shifts are measured against fixed hours, flexitime
 * against nothing but the passes, so its cases often need the neighbouring days as well.
 */
import { expect, test } from "vitest";
import { passesOf, timeOfDay } from "../../../../test/support/passes.ts";
import { initResponseActionClass } from "../../global.ts";
import { MILLISECONDS_IN_DAY } from "../helpers.ts";
import type { DayRecord, WorkingHours } from "../types.ts";
import {
  DayShiftClass,
  FlexitimeShiftClass,
  NightShiftClass,
  type ShiftClass,
  ShiftWithoutDepartmentsClass,
} from "./shifts.ts";

initResponseActionClass({ push: () => {}, pushToDb: () => {} });

/**
 * Months count from 0, so that this is midnight UTC on 5 March. Adding whole days to it gives the
 * keys of the days after it.
 */
const DAY = Date.UTC(2024, 2, 5);

/**
 * The ten minutes of `startLate` are the grace for arrivals: with a start at 09:00, somebody is
 * punctual until 09:10.
 */
function hours(from: string, to: string, lunch = "00:00-00:00"): WorkingHours {
  const [lunchFrom = "", lunchTo = ""] = lunch.split("-");
  return {
    dayStartTime: timeOfDay(from),
    dayEndTime: timeOfDay(to),
    startLate: 600_000,
    endEarly: 0,
    lunchStartTime: timeOfDay(lunchFrom),
    lunchEndTime: timeOfDay(lunchTo),
  };
}

/** What somebody did on each of these days. Only where work zones are given, they alone count. */
async function recordsOf(shift: ShiftClass, days: string[], workZones?: number[]): Promise<DayRecord[]> {
  // The place of a text in the list sets its day. An empty text leaves its day without an entry,
  // not with an empty list.
  const passes = new Map(
    days.flatMap((text, index) => {
      const day = DAY + index * MILLISECONDS_IN_DAY;
      return text ? [[day, passesOf(day, text)] as const] : [];
    }),
  );
  const isWorkZone = workZones && ((zone: number) => workZones.includes(zone));
  // Both maps are the same here, so each shift class finds the passes in whichever it reads.
  const made = await shift.make([{ id: 7, passes, allPasses: passes, isWorkZone }]);
  const work = (made as { data: Map<number, { days: Map<number, DayRecord> }> }).data.get(7);
  return [...(work?.days.values() ?? [])];
}

/** What they did on the first one. */
async function recordOf(...days: Parameters<typeof recordsOf>): Promise<DayRecord> {
  return (await recordsOf(...days))[0] as DayRecord;
}

/** Hours and minutes, as people write them down: "8:30", "-1:00". */
function inHours(time: number | null | undefined): string | null {
  // Null stays null, so that the tables can tell a figure that isn't there from one of "0:00".
  if (time === null || time === undefined) return null;
  const minutes = Math.abs(time) / 60_000;
  return `${Math.trunc(minutes / 60)}:${String(minutes % 60).padStart(2, "0")}`;
}

// Hours of 08:00 to 17:00 ask for 9:00, or 8:00 with a lunch. Overhours and imperfections go by
// the floating time, from first to last pass: "out 08:00, out 17:00" has no strict time and yet
// nothing is missing. Presence during lunch is cut, so leaving at 12:30 gives 4:00. A lunch at
// 19:00 still lowers what is asked for, which makes 1:00 over; one that ends before it starts is
// ignored.
test.each<
  [
    passes: string,
    lunch: string,
    floating: string,
    stricly: string,
    over: string | null,
    under: string | null,
  ]
>([
  ["in 08:00, out 17:00", "", "9:00", "9:00", null, null],
  ["in 08:20, out 16:50", "", "8:30", "8:30", null, "0:30"],
  ["in 07:30, out 18:00", "", "10:30", "10:30", "1:30", null],
  ["in 09:00", "", "0:00", "0:00", null, "9:00"],
  ["out 08:00, out 17:00", "", "9:00", "0:00", null, null],
  ["out 07:00, in 08:00", "", "1:00", "0:00", null, "8:00"],
  ["in 08:00, out 12:00, in 13:00, out 17:00", "12:00-13:00", "8:00", "8:00", null, null],
  ["in 08:00, out 12:30", "12:00-13:00", "4:00", "4:00", null, "4:00"],
  ["in 08:00, out 12:00", "12:00-13:00", "4:00", "4:00", null, "4:00"],
  ["in 12:10, out 12:50", "12:00-13:00", "0:00", "0:00", null, "8:00"],
  ["out 12:20, in 12:40", "12:00-13:00", "0:00", "0:00", null, "8:00"],
  ["out 08:00, out 17:00", "12:00-13:00", "8:00", "0:00", null, null],
  ["in 08:00, out 17:00", "19:00-20:00", "9:00", "9:00", "1:00", null],
  ["in 08:00, out 17:00", "13:00-12:00", "9:00", "9:00", null, null],
])("by day, %s with the lunch at %s", async (passes, lunch, floating, stricly, over, under) => {
  // An empty lunch has to become undefined, or the default of `hours` wouldn't apply.
  const shift = new DayShiftClass(hours("08:00", "17:00", lunch || undefined), lunch !== "");
  const record = await recordOf(shift, [passes]);
  expect([record.floating, record.stricly, record.overhours, record.imperfections].map(inHours)).toEqual([
    floating,
    stricly,
    over,
    under,
  ]);
});

// The time runs from midnight to the last exit before the final entry, and from that entry to
// midnight: out 13:00 and in 20:00 make 13:00 + 4:00 = 17:00. With no such exit only the four
// evening hours are asked for, so in 09:00 gives 15:00 and 11:00 over. The result goes by the time
// before lunch is taken off: out 08:00 and in 21:30 make 10:30, which is 1:30 short of twelve
// hours, though only 10:00 count. A lunch that doesn't lie within the night changes nothing.
test.each<
  [passes: string, lunch: string, first: string | null, last: string | null, stricly: string, result: string]
>([
  ["out 08:00, in 20:00", "", "8:00", "20:00", "12:00", "0:00"],
  ["in 20:00", "", null, "20:00", "4:00", "0:00"],
  ["out 08:00", "", "8:00", null, "8:00", "0:00"],
  ["in 09:00, out 18:00", "", null, "9:00", "15:00", "11:00"],
  ["in 08:00, out 16:00", "", null, "8:00", "16:00", "12:00"],
  ["out 08:00, in 12:00, out 13:00, in 20:00", "", "13:00", "20:00", "17:00", "5:00"],
  ["in 00:30, out 08:00, in 19:00, in 20:00, out 21:00", "", "8:00", "20:00", "12:00", "0:00"],
  ["out 00:00", "", "0:00", null, "0:00", "-8:00"],
  ["out 08:00, in 23:30", "23:00-01:00", "8:00", "23:30", "6:30", "-3:30"],
  ["in 23:50", "23:00-01:00", null, "23:50", "0:00", "-3:50"],
  ["out 08:00, in 21:30", "21:00-22:00", "8:00", "21:30", "10:00", "-1:30"],
  ["out 02:30, in 20:00", "02:00-03:00", "2:30", "20:00", "6:00", "-5:30"],
  ["out 00:30, in 20:00", "00:00-01:00", "0:30", "20:00", "3:30", "-7:30"],
  ["out 08:00, in 20:00", "12:00-13:00", "8:00", "20:00", "12:00", "0:00"],
  ["out 08:00, in 20:00", "22:00-09:00", "8:00", "20:00", "12:00", "0:00"],
])("by night, %s with the lunch at %s", async (passes, lunch, first, last, stricly, result) => {
  const shift = new NightShiftClass(hours("20:00", "08:00", lunch || undefined), lunch !== "");
  const record = await recordOf(shift, [passes]);
  const { firstEventTime, lastEventTime, overhours, imperfections } = record;
  expect([firstEventTime, lastEventTime, record.stricly].map(inHours)).toEqual([first, last, stricly]);
  // The minus sign is put on here, because `inHours` drops signs. With neither figure the result
  // is "0:00".
  expect(imperfections ? `-${inHours(imperfections)}` : inHours(overhours ?? 0)).toBe(result);
});

test("a tenth of a second makes nobody late, and who leaves at midnight doesn't leave early", async () => {
  const byDay = new DayShiftClass(hours("09:00", "18:00"), false);
  const arrivals = ["09:10:00.1", "09:10:01.1"].map((time) => recordOf(byDay, [`in ${time}, out 17:59`]));
  const [punctual, late] = await Promise.all(arrivals);
  expect(punctual).toMatchObject({ lateness: null, earlyDepartures: timeOfDay("17:59") });
  // `lateness` holds the time of arrival, not the minutes after the start.
  expect(late?.lateness).toBe(timeOfDay("09:10:01.1"));
  const byNight = new NightShiftClass(hours("20:00", "08:00"), false);
  expect((await recordOf(byNight, ["out 00:00"])).earlyDepartures).toBeNull();
});

// Only the first day's record is compared; the later days are there because they can decide how it
// is read. A floating time of null marks a night, 0 a day. Breaks around midnight don't shorten a
// night: in 00:10 to 08:00 and 20:00 to 23:50 still make 8:00 + 4:00.
test.each<[name: string, days: string[], stricly: string, byNight: boolean]>([
  ["an early shift", ["in 07:00, out 16:00"], "9:00", false],
  ["a day before a short one", ["in 09:00, out 18:00", "in 09:00, out 13:00"], "9:00", false],
  ["the first night", ["in 20:00", "out 08:00"], "4:00", true],
  ["the last morning", ["out 08:00"], "8:00", true],
  ["a night that ends at midnight", ["in 20:00", "out 00:00"], "4:00", true],
  ["nights with breaks at midnight", ["in 00:10, out 08:00, in 20:00, out 23:50"], "12:00", true],
  ["a day before the first night", ["in 08:00, out 17:00", "in 20:00"], "9:00", false],
  ["a walk through two zones", ["in 08:00, out 12:00, in 12:00 2, out 15:00 2"], "7:00", false],
])("in flexitime, %s", async (_name, days, stricly, byNight) => {
  const record = await recordOf(new FlexitimeShiftClass(), days);
  expect([inHours(record.stricly), record.floating]).toEqual([stricly, byNight ? null : 0]);
});

// A missing badge costs the hours it would have proved: a lone "out 16:00" between two day shifts
// earns nothing, and "out 12:00, in 13:00, out 17:00" only the afternoon. Leaving an inner room
// isn't leaving work, so the night with "out 23:00 2" runs on to midnight and gives 4:00. The
// fifth case has five days but four results, since the empty day makes no record.
test.each<[name: string, days: string[], stricly: string[]]>([
  [
    "who forgets to badge in",
    ["in 08:00, out 16:00", "out 16:00", "in 08:00, out 16:00"],
    ["8:00", "0:00", "8:00"],
  ],
  [
    "who forgets it at midday, too",
    ["in 08:00, out 16:00", "out 12:00, in 13:00, out 17:00", "in 08:00, out 16:00"],
    ["8:00", "4:00", "8:00"],
  ],
  [
    "who leaves an inner room before midnight",
    ["in 20:00, in 20:05 2, out 23:00 2", "out 08:00"],
    ["4:00", "8:00"],
  ],
  [
    "who enters an inner room after midnight",
    ["in 20:00", "in 00:30 2, out 01:00 2, out 08:00"],
    ["4:00", "8:00"],
  ],
  [
    "who works in two parts and forgets the last badge",
    [
      "in 05:00, out 09:00, in 15:00",
      "in 05:00, out 09:00, in 15:00",
      "",
      "in 00:10, out 08:00, in 20:00",
      "out 00:05",
    ],
    ["4:00", "4:00", "12:00", "0:05"],
  ],
  ["whose first record is a morning's end", ["out 08:00", "in 20:00", "out 08:00"], ["8:00", "4:00", "8:00"]],
])("in flexitime, %s is paid for the hours that the doors know of", async (_name, days, stricly) => {
  const records = await recordsOf(new FlexitimeShiftClass(), days);
  expect(records.map((record) => inHours(record.stricly))).toEqual(stricly);
});

test("where only work zones count, the stays in them are added up", async () => {
  const day = new DayShiftClass(hours("08:00", "17:00"), false);
  const night = new NightShiftClass(hours("20:00", "08:00"), false);
  const withoutDepartment = new ShiftWithoutDepartmentsClass();
  const hour = 3_600_000;
  const visit = "in 08:00, in 12:00 2, out 17:00";
  // The number after a time is its zone, and 1 is meant without one. The same visit gives nothing
  // by day, where a pass into zone 2 comes between entry and exit, but the full 9:00 without a
  // department.
  expect(await recordOf(day, [visit], [1])).toMatchObject({ stricly: 0, stricklyByEntity: { 1: 0 } });
  expect(await recordOf(withoutDepartment, [visit], [1])).toMatchObject({
    stricly: 9 * hour,
    stricklyByEntity: { 1: 9 * hour },
  });
  // Entering by one work zone and leaving by another completes no stay in either; both zones are
  // still listed, with 0.
  expect(await recordOf(day, ["in 08:00, out 17:00 3"], [1, 3])).toMatchObject({
    stricly: 0,
    stricklyByEntity: { 1: 0, 3: 0 },
  });
  // Passes outside the work zones leave a record as if nobody had come: all nine hours are
  // missing, but there is no lateness.
  expect(await recordOf(day, ["in 09:00 2"], [1])).toMatchObject({
    firstEventTime: null,
    floating: 0,
    stricly: 0,
    stricklyByEntity: {},
    imperfections: 9 * hour,
    lateness: null,
    earlyDepartures: null,
  });
  // By night a stay may be open at midnight: 8:00 in the morning and 4:00 in the evening both go
  // to zone 1.
  expect(await recordOf(night, ["out 08:00, in 20:00"], [1])).toMatchObject({
    stricly: 12 * hour,
    stricklyByEntity: { 1: 12 * hour },
  });
  // Here the strict time is null and no zone is listed, though the entry at 09:00 is kept as the
  // last event.
  expect(await recordOf(night, ["in 09:00, in 10:00 2, out 18:00"], [1])).toMatchObject({
    lastEventTime: 9 * hour,
    stricly: null,
    stricklyByEntity: {},
  });
});
