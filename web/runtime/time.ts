/*
 * Three kinds of time meet in the pages:
 * - an instant, in epoch milliseconds, is shown in the browser's time zone;
 * - a door time is the wall clock at the site, written as if it were UTC, and is shown as it stands;
 * - a time of day counts the milliseconds since midnight.
 */
import { LOCALIZATION_LANG } from "./language.ts";

export const HOURS_IN_DAY = 24;
export const MINUTE_IN_HOURS = 60;
export const SECONDS_IN_MINUTE = 60;
export const MILLISECONDS_IN_SECOND = 1000;
export const MILLISECONDS_IN_MINUTE = SECONDS_IN_MINUTE * MILLISECONDS_IN_SECOND;
export const MILLISECONDS_IN_HOUR = MINUTE_IN_HOURS * MILLISECONDS_IN_MINUTE;
export const MILLISECONDS_IN_DAY = HOURS_IN_DAY * MILLISECONDS_IN_HOUR;

/** The date and the time with seconds, such as "12/03/2025 10:30:05", if wanted with milliseconds. */
export function instantText(instant: number, withMilliseconds = false): string {
  return `${dateIn().format(instant)} ${clockIn(undefined, withMilliseconds).format(instant)}`;
}

/** A door time with its date and seconds, if wanted with milliseconds. */
export function doorTimeText(doorTime: number, withMilliseconds = false): string {
  return `${dateIn("UTC").format(doorTime)} ${clockIn("UTC", withMilliseconds).format(doorTime)}`;
}

/** "12/03/2025" */
export function doorDateText(doorTime: number): string {
  return dateIn("UTC").format(doorTime);
}

/** "10:30:05", also of a time of day. */
export function doorClockText(doorTime: number): string {
  return clockIn("UTC").format(doorTime);
}

/** The date alone, such as "12/03/2025". */
export function dateText(instant: number): string {
  return dateIn().format(instant);
}

/** What the site's clock shows at an instant, as far as this browser knows. */
export function doorTimeOf(instant: number): number {
  return instant - new Date(instant).getTimezoneOffset() * MILLISECONDS_IN_MINUTE;
}

/** "08:05" */
export function timeOfDayText(timeOfDay: number): string {
  const two = (count: number) => String(Math.floor(count)).padStart(2, "0");
  return `${two(timeOfDay / MILLISECONDS_IN_HOUR)}:${two((timeOfDay % MILLISECONDS_IN_HOUR) / MILLISECONDS_IN_MINUTE)}`;
}

/** Whole minutes, out of "08:05". */
export function timeOfDay(text: string): number {
  const [hours = 0, minutes = 0] = text.split(":").map(Number);
  return hours * MILLISECONDS_IN_HOUR + minutes * MILLISECONDS_IN_MINUTE;
}

function dateIn(timeZone?: string): Intl.DateTimeFormat {
  return formatter({ timeZone, day: "2-digit", month: "2-digit", year: "numeric" });
}

/** Shows a time as workbooks have it: in Russian an hour of one digit stands alone. */
function clockIn(timeZone?: string, withMilliseconds = false): Intl.DateTimeFormat {
  return formatter({
    timeZone,
    hour: LOCALIZATION_LANG === "ru" ? "numeric" : "2-digit",
    minute: "2-digit",
    second: "2-digit",
    fractionalSecondDigits: withMilliseconds ? 3 : undefined,
    hourCycle: "h23",
  });
}

const formatters = new Map<string, Intl.DateTimeFormat>();

/** Making one takes a thousand times longer than using it. */
function formatter(options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  const key = LOCALIZATION_LANG + JSON.stringify(options);
  const made = formatters.get(key) ?? new Intl.DateTimeFormat(LOCALIZATION_LANG, options);
  formatters.set(key, made);
  return made;
}
