/*
 * Turns preset keys into local start and end dates, and finds the key that given dates match. Both
 * directions use one table of functions that take the current moment: detection works out the
 * presets of the mode in turn and compares them with the dates. The helpers build new dates and
 * leave the ones they are given unchanged.
 */
import { MILLISECONDS_IN_DAY, MILLISECONDS_IN_HOUR, MILLISECONDS_IN_MINUTE } from "../runtime/time.ts";

/**
 * Exact equality would fail for the rolling presets, whose start moves with the clock, and for
 * ends given without their 999 milliseconds.
 */
const TOLERANCE_MS = MILLISECONDS_IN_MINUTE;

export const FREE = "free";

/** The presets that begin later each moment. */
export const ROLLING = ["hour", "day"];

/** The presets of a list that shows what happens now, and of one that looks back. */
const realTimeKeys = [...ROLLING, "today", FREE];
/**
 * The order decides ties in detectPeriod: on a Monday "today" and "thisWeek" cover the same dates,
 * and the first is taken.
 */
const keys = [
  "today",
  "yesterday",
  "thisWeek",
  "lastWeek",
  "thisMonth",
  "lastMonth",
  "thisQuarter",
  "lastQuarter",
  "thisYear",
  "lastYear",
  FREE,
];

export interface Period {
  fromDate: Date;
  toDate?: Date;
}

export function periodKeys(isRealTime: boolean): readonly string[] {
  return isRealTime ? realTimeKeys : keys;
}

/** The local dates that a preset means now. In real time nothing ends. */
export function periodOf(key: string, isRealTime: boolean, now = new Date()): Period | undefined {
  // A key without an entry, such as "free", gives undefined.
  const period = ranges[key]?.(now);
  return period && isRealTime ? { fromDate: period.fromDate } : period;
}

/** The preset that means the given dates, as far as they are known. */
export function detectPeriod(
  from: number,
  to: number | undefined,
  isRealTime: boolean,
  now = new Date(),
): string {
  // A side that is missing from the preset or from the given dates counts as a match. A difference
  // of exactly the tolerance still passes.
  const isNear = (date: Date | undefined, time: number | undefined) =>
    !date || time === undefined || Math.abs(date.getTime() - time) <= TOLERANCE_MS;
  const found = periodKeys(isRealTime).find((key) => {
    const period = periodOf(key, isRealTime, now);
    return period && isNear(period.fromDate, from) && isNear(period.toDate, to);
  });
  return found ?? FREE;
}

export function PeriodFilterZeroTimeDate(date = new Date()): Date {
  // setHours changes a date in place, so it works on a copy.
  const start = new Date(date);
  start.setHours(0, 0, 0, 0);
  return start;
}

export function PeriodFilterEndTimeDate(date = new Date()): Date {
  const end = new Date(date);
  end.setHours(23, 59, 59, 999);
  return end;
}

/** The latest end of a period that people may choose. */
export function endOfTomorrow(): number {
  return PeriodFilterEndTimeDate(dayOf(new Date(), 1)).getTime();
}

export function PeriodFilterWeekStartDate(date: Date): Date {
  // Monday gives 0, Wednesday (3 + 6) % 7 = 2 and Sunday (0 + 6) % 7 = 6.
  const daysSinceMonday = (date.getDay() + 6) % 7;
  return dayOf(date, -daysSinceMonday);
}

const ranges: Record<string, (now: Date) => Period> = {
  hour: (now) => ({ fromDate: new Date(now.getTime() - MILLISECONDS_IN_HOUR) }),
  day: (now) => ({ fromDate: new Date(now.getTime() - MILLISECONDS_IN_DAY) }),
  today: (now) => ({ fromDate: PeriodFilterZeroTimeDate(now), toDate: PeriodFilterEndTimeDate(now) }),
  yesterday: (now) => {
    const yesterday = dayOf(now, -1);
    return { fromDate: PeriodFilterZeroTimeDate(yesterday), toDate: PeriodFilterEndTimeDate(yesterday) };
  },
  thisWeek: (now) => untilToday(PeriodFilterWeekStartDate(now), now),
  lastWeek: (now) => {
    const monday = dayOf(PeriodFilterWeekStartDate(now), -7);
    return { fromDate: monday, toDate: PeriodFilterEndTimeDate(dayOf(monday, 6)) };
  },
  thisMonth: (now) => untilToday(monthOf(now), now),
  lastMonth: (now) => months(monthOf(now, -1), 1),
  thisQuarter: (now) => untilToday(quarterOf(now), now),
  // From 12 March 2025 the quarter starts in January; three months back is 1 October 2024, and
  // three whole months end on 31 December.
  lastQuarter: (now) => months(monthOf(quarterOf(now), -3), 3),
  thisYear: (now) => untilToday(new Date(now.getFullYear(), 0), now),
  lastYear: (now) => months(new Date(now.getFullYear() - 1, 0), 12),
};

function untilToday(fromDate: Date, now: Date): Period {
  return { fromDate, toDate: PeriodFilterEndTimeDate(now) };
}

/** Whole months from a first day on. */
function months(fromDate: Date, count: number): Period {
  // The last day is the one before the month that follows, so month lengths and leap years need no
  // care: 1 February plus one month is 1 March, less a day 28 or 29 February.
  return { fromDate, toDate: PeriodFilterEndTimeDate(dayOf(monthOf(fromDate, count), -1)) };
}

function dayOf(date: Date, shift: number): Date {
  // The constructor carries days over month ends, and the result is local midnight. Counting
  // calendar days also stays right when a clock change makes a day shorter or longer than 24
  // hours.
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + shift);
}

function monthOf(date: Date, shift = 0): Date {
  // Without a day it is the first of the month, so a shift from the 31st cannot spill into another
  // month. Month -1 becomes December of the year before.
  return new Date(date.getFullYear(), date.getMonth() + shift);
}

function quarterOf(date: Date): Date {
  return monthOf(date, -(date.getMonth() % 3));
}
