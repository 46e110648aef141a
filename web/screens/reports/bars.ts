import type { DayChart, RangesChart } from "../../../src/routes/reports/chartController.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { MILLISECONDS_IN_DAY } from "../../runtime/time.ts";

/* What the charts show of one day, in times of day: so it stands in the same place in every time zone. */

export type Bar = [from: number, to: number] | null;

export interface BarSet {
  label: string;
  /** One for each row of the chart. */
  data: Bar[];
  /* One colour for all its bars, or one for each. */
  backgroundColor: string | string[];
  borderColor: string | string[];
}

export interface Bars {
  labels: string[];
  datasets: BarSet[];
  /** The working hours of the department. */
  marks: number[];
  isNight: boolean;
}

type Schedule = DayChart["schedule"];

const DATE = { START_TIME_IN_MS: 0, END_TIME_IN_MS: MILLISECONDS_IN_DAY };
const TINT_VAL_TWO = 0.2;
const NO_COLOUR = "rgb(120, 134, 156)";

const RANGE_COLOR = {
  enters: { backgroundColor: "rgba(255, 106, 0, 0.3)", borderColor: "rgba(255, 106, 0, 0.7)" },
  work: { backgroundColor: "rgba(13, 191, 46, 0.3)", borderColor: "rgba(13, 191, 46, 0.7)" },
  exits: { backgroundColor: "rgba(0, 39, 168, 0.3)", borderColor: "rgba(0, 39, 168, 0.7)" },
};

function checkIsNight({ dayStartTime = 0, dayEndTime = 0 }: Schedule = {}): boolean {
  return dayStartTime > dayEndTime;
}

/** A row for each zone in which somebody was, and one for the whole day. */
export function prepContractStructureForEntitysChart(chart: DayChart): Bars {
  const { historyByEvents, entitysInfo, schedule, params } = chart;
  const isNight = checkIsNight(schedule);
  // Of a zone that no longer exists there are periods, but no name.
  const periods = Object.entries(historyByEvents.periodsByEntity ?? {});
  const start = params.fromDate ?? 0;
  const rows = periods.map(([, times]) => times.map(([from, to]): Bar => [from - start, to - start]));
  rows.push(createArrivalAndDeparturePeriod(historyByEvents, start, isNight));

  const zones = periods.map(([id]) => entitysInfo[Number(id)]);
  const colours = [...zones.map((zone) => zone?.color || NO_COLOUR), NO_COLOUR];
  const { enetrExit, allEntitys } = LANG_FILE.reports.page.charts.defLabels;
  const quantity = Math.max(1, ...rows.map(({ length }) => length));
  const datasets = Array.from({ length: quantity }, (_, place) => ({
    label: enetrExit,
    data: rows.map((bars) => bars[place] ?? null),
    backgroundColor: colours.map(createColorTint),
    borderColor: colours,
  }));
  const labels = [...zones.map((zone) => zone?.name || "-"), allEntitys];
  return { labels, datasets, marks: createShedulePeriods(schedule), isNight };
}

/** By night somebody leaves before coming: these are two shifts. By day a missing time is that of the day's edge. */
function createArrivalAndDeparturePeriod(
  { firstEventInsideTime: arrival, lastEventOutsideTime: departure }: DayChart["historyByEvents"],
  start: number,
  isNight: boolean,
): Bar[] {
  const { START_TIME_IN_MS, END_TIME_IN_MS } = DATE;
  if (arrival == null && departure == null) return [];
  if (!isNight)
    return [
      [
        arrival == null ? START_TIME_IN_MS : arrival - start,
        departure == null ? END_TIME_IN_MS : departure - start,
      ],
    ];
  const shifts: Bar[] = [];
  if (departure != null) shifts.push([START_TIME_IN_MS, departure]);
  if (arrival != null) shifts.push([arrival, END_TIME_IN_MS]);
  return shifts;
}

/** Only "rgb(1, 2, 3)" can be made lighter in this way. */
function createColorTint(colour: string): string {
  return colour.startsWith("rgb(") ? colour.replace(")", `,${TINT_VAL_TWO})`) : colour;
}

function createShedulePeriods(schedule: Schedule = {}): number[] {
  return [...new Set(Object.values(schedule))].sort((first, second) => first - second);
}

/** When each member of a department came and left, and when they were always there. */
export function prepContractStructureForRangesChart({ department, employeesInfo }: RangesChart): Bars {
  const people = Object.values(employeesInfo);
  const isNight = checkIsNight(department.shedule);
  const ranges = people.map(({ periodRanges }) => periodRanges.strickly);
  const works = ranges.map((range) => barOf(range?.work));
  const { enters, work, exits } = LANG_FILE.reports.page.charts.defLabels;
  const { START_TIME_IN_MS, END_TIME_IN_MS } = DATE;
  const workDay: Bar[][] = isNight
    ? [
        works.map((bar) => bar && [START_TIME_IN_MS, bar[1]]),
        works.map((bar) => bar && [bar[0], END_TIME_IN_MS]),
      ]
    : // Whoever once left before coming late at another time was never always there.
      [works.map((bar) => (bar && bar[0] < bar[1] ? bar : null))];
  return {
    labels: people.map(({ fullName }) => fullName || "-"),
    datasets: [
      { label: enters, data: ranges.map((range) => barOf(range?.enters)), ...RANGE_COLOR.enters },
      ...workDay.map((data) => ({ label: work, data, ...RANGE_COLOR.work })),
      { label: exits, data: ranges.map((range) => barOf(range?.exits)), ...RANGE_COLOR.exits },
    ],
    marks: createShedulePeriods(department.shedule),
    isNight,
  };
}

function barOf([from, to]: readonly [number | null, number | null] = [null, null]): Bar {
  return from === null || to === null ? null : [from, to];
}
