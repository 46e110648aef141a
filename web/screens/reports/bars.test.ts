/*
 * Checks how the answers for the two charts become bars. Times are written as texts like
 * "09:00-12:00", which `times` converts for both the input and the expected bars. dayChart and
 * rangesChart build the smallest answers the functions need, and barsOf turns the result round, so
 * that each label has its own list. The English texts are put into LANG_FILE first, because labels
 * such as "All zones" are read from there.
 */
import { expect, test } from "vitest";
import english from "../../../lang/en.json";
import type { DayChart, RangesChart } from "../../../src/routes/reports/chartController.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { timeOfDay } from "../../runtime/time.ts";
import {
  type Bar,
  type Bars,
  prepContractStructureForEntitysChart,
  prepContractStructureForRangesChart,
} from "./bars.ts";

Object.assign(LANG_FILE, english);

/**
 * A start other than zero, so a missing subtraction of it would show in the bars.
 */
const DAY = Date.UTC(2025, 6, 1);

/** The two times of a text like "09:00-12:00". An empty one has none. */
function times(text: string): [number, number] | null {
  const [from = "", to = ""] = text.split("-");
  return text ? [timeOfDay(from), timeOfDay(to)] : null;
}

/**
 * A dataset holds one bar for each row, so row 0 collects data[0] of every dataset. Rows with the
 * same label would overwrite each other here.
 */
const barsOf = ({ labels, datasets }: Bars) =>
  Object.fromEntries(labels.map((label, row) => [label, datasets.map(({ data }) => data[row])]));

/**
 * Only the start and end of the day decide whether it is a night shift. The lunch times merely add
 * marks.
 */
const schedule = (from: string, to: string) => ({
  dayStartTime: timeOfDay(from),
  dayEndTime: timeOfDay(to),
  lunchStartTime: timeOfDay("12:00"),
  lunchEndTime: timeOfDay("13:00"),
});

interface Day {
  zones?: Record<number, string[]>;
  arrival?: string;
  departure?: string;
  isNight?: boolean;
}

function dayChart({ zones = {}, arrival, departure, isNight = false }: Day): DayChart {
  // By night arrival and departure are plain times of day, by day they count from DAY. The periods
  // in the zones count from DAY in both cases.
  const doorTime = (time = 0) => (isNight ? time : DAY + time);
  const periods = Object.entries(zones).map(([id, periods]) => [
    id,
    periods.map((period) => times(period)?.map((time) => DAY + time)),
  ]);
  return {
    params: { fromDate: DAY },
    entitysInfo: { 3: { name: "Hall", color: "rgb(1, 2, 3)" }, 7: { name: "Yard", color: "#00ff00" } },
    historyByEvents: {
      periodsByEntity: Object.fromEntries(periods),
      firstEventInsideTime: arrival ? doorTime(timeOfDay(arrival)) : null,
      lastEventOutsideTime: departure ? doorTime(timeOfDay(departure)) : null,
    },
    schedule: isNight ? schedule("20:00", "07:00") : schedule("08:00", "17:00"),
  } as never;
}

// Zone 9 has no entry in `entitysInfo`, so its label is a dash. Where one row has two bars there
// are two datasets, and the shorter rows are filled up with null, written here as an empty text. A
// day without a departure lasts until 24:00.
test.each<[day: Day, rows: Record<string, string[]>]>([
  [
    { zones: { 7: ["13:00-17:00"], 3: ["09:00-12:00"] }, arrival: "09:00", departure: "17:00" },
    { Hall: ["09:00-12:00"], Yard: ["13:00-17:00"], "All zones": ["09:00-17:00"] },
  ],
  [
    { zones: { 3: ["09:00-10:00", "11:00-12:00"], 9: ["10:00-11:00"] }, arrival: "09:00" },
    { Hall: ["09:00-10:00", "11:00-12:00"], "-": ["10:00-11:00", ""], "All zones": ["09:00-24:00", ""] },
  ],
  [{ isNight: true, arrival: "20:00", departure: "07:00" }, { "All zones": ["00:00-07:00", "20:00-24:00"] }],
  [{ isNight: true, arrival: "20:00" }, { "All zones": ["20:00-24:00"] }],
  [{}, { "All zones": [""] }],
])("of %j there are the bars %j", (day, rows) => {
  const expected = Object.entries(rows).map(([label, bars]) => [label, bars.map(times)]);
  expect(barsOf(prepContractStructureForEntitysChart(dayChart(day)))).toEqual(Object.fromEntries(expected));
});

test("nothing known gives an empty row, and a colour that can't be made lighter stays", () => {
  // Without periods only the row for the whole day is left, and an empty schedule gives no marks.
  const nothing = { params: {}, entitysInfo: {}, historyByEvents: {}, schedule: {} } as DayChart;
  expect(prepContractStructureForEntitysChart(nothing)).toMatchObject({ labels: ["All zones"], marks: [] });
  const zones = { 3: ["09:00-10:00"], 7: ["09:00-10:00"] };
  const [set] = prepContractStructureForEntitysChart(dayChart({ zones })).datasets;
  // The third colour, that of the whole day, is cut off. The tint goes in before the closing
  // bracket, which "#00ff00" doesn't have.
  expect(set?.backgroundColor.slice(0, 2)).toEqual(["rgb(1, 2, 3,0.2)", "#00ff00"]);
});

const rangesChart = (
  shedule: object,
  strickly: Record<"enters" | "work" | "exits", (number | null)[] | null>,
) => ({ department: { shedule }, employeesInfo: { 0: { fullName: "Anna", periodRanges: { strickly } } } });

test("by night the work is in two parts, that of the morning first", () => {
  const ranges = { enters: times("20:00-21:00"), work: times("21:00-06:30"), exits: times("06:30-07:00") };
  const bars = (chart: object) => barsOf(prepContractStructureForRangesChart(chart as RangesChart)).Anna;
  // The work from 21:00 to 06:30 is cut at midnight, and its two parts stand between coming and
  // leaving.
  const expected: Bar[] = ["20:00-21:00", "00:00-06:30", "21:00-24:00", "06:30-07:00"].map(times);
  expect(bars(rangesChart(schedule("20:00", "07:00"), ranges))).toEqual(expected);

  const byDay = schedule("08:00", "17:00");
  // By day a start at 13:00 and an end at 12:00 leave no time in between, so the bar is null.
  const lateOnce = { ...ranges, work: times("13:00-12:00") };
  expect(bars(rangesChart(byDay, lateOnce))).toEqual([ranges.enters, null, ranges.exits]);
  // One missing end is enough to drop a bar, even though the 0 at the other end is a valid time.
  const neverLeft = { enters: ranges.enters, work: [0, null], exits: [null, null] };
  expect(bars(rangesChart(byDay, neverLeft))).toEqual([ranges.enters, null, null]);
  // Without a schedule both edges count as 0, which is no night, so there is a single dataset for
  // work.
  expect(bars({ department: {}, employeesInfo: { 0: { fullName: "Anna", periodRanges: {} } } })).toEqual([
    null,
    null,
    null,
  ]);
});
