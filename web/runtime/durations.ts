/*
 * Splits milliseconds into clock parts or the parts of a long period, and lists the midnights of a
 * span of days. Both splits take hours, minutes and seconds from one helper, which doesn't wrap
 * the hours at a day. It is plain arithmetic on numbers, without dates or time zones.
 */
import { MILLISECONDS_IN_DAY, MILLISECONDS_IN_SECOND } from "./time.ts";

const SECONDS_IN_HOUR = 3600;
const SECONDS_IN_DAY = 24 * SECONDS_IN_HOUR;
/**
 * Months and years have fixed lengths here. What is left of a year is below 365 days, so the month
 * count stays within 0 to 11.
 */
const SECONDS_IN_MONTH = 31 * SECONDS_IN_DAY;
const SECONDS_IN_YEAR = 365 * SECONDS_IN_DAY;

interface Clock {
  hr: string;
  min: string;
  sec: string;
}

interface LongPeriod {
  year: number;
  month: number;
  day: number;
  hr: number;
  min: number;
  sec: number;
}

/** A duration, which may have more than 99 hours. */
export function millisecondsToTime2(milliseconds: number): Clock {
  // Rounding comes before the split, so that a carry reaches minutes and hours: 32,399,900 becomes
  // 32,400 seconds and 09:00:00, not 08:59:60.
  const wholeSeconds = Math.round(milliseconds / MILLISECONDS_IN_SECOND);
  const { hr, min, sec } = parts(wholeSeconds * MILLISECONDS_IN_SECOND);
  const text = (count: number) => String(count).padStart(2, "0");
  return { hr: text(hr), min: text(min), sec: text(sec) };
}

/** "41:07:00" */
export function durationText(milliseconds: number): string {
  const { hr, min, sec } = millisecondsToTime2(milliseconds);
  return [hr, min, sec].join(":");
}

/** A time of day as texts; with the flag the years, months and days of a long period, all hours counted from its start. */
export function millisecondsToTime(milliseconds: number, isLong: true): LongPeriod;
export function millisecondsToTime(milliseconds: number, isLong?: false): Clock;
export function millisecondsToTime(milliseconds: number, isLong = false): Clock | LongPeriod {
  const { hr, min, sec } = parts(milliseconds);
  const text = (count: number) => `0${count}`.slice(-2);
  if (!isLong) return { hr: text(hr), min: text(min), sec: text(sec) };
  const seconds = milliseconds / MILLISECONDS_IN_SECOND;
  const withoutYears = seconds % SECONDS_IN_YEAR;
  const withoutMonths = withoutYears % SECONDS_IN_MONTH;
  return {
    year: Math.floor(seconds / SECONDS_IN_YEAR),
    month: Math.floor(withoutYears / SECONDS_IN_MONTH),
    day: Math.floor(withoutMonths / SECONDS_IN_DAY),
    hr,
    min,
    sec,
  };
}

/** The days that two door times touch, each by its midnight. */
export function CreateCalendar(start: number | string, end: number | string): number[] {
  const days: number[] = [];
  const last = Number(end);
  let day = Math.floor(Number(start) / MILLISECONDS_IN_DAY) * MILLISECONDS_IN_DAY;
  // An end exactly at midnight adds no day of its own. One that isn't a number fails the first
  // comparison, which leaves the list empty.
  for (; day < last; day += MILLISECONDS_IN_DAY) days.push(day);
  return days;
}

/**
 * The seconds keep their fraction: 1,500 ms give 1.5.
 */
function parts(milliseconds: number): { hr: number; min: number; sec: number } {
  const seconds = milliseconds / MILLISECONDS_IN_SECOND;
  const hr = Math.floor(seconds / SECONDS_IN_HOUR);
  const min = Math.floor((seconds - hr * SECONDS_IN_HOUR) / 60);
  return { hr, min, sec: seconds - hr * SECONDS_IN_HOUR - min * 60 };
}
