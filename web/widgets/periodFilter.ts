import { readCookie } from "../runtime/cookies.ts";
import { LANG_FILE, textUnder } from "../runtime/language.ts";
import type { DateTimePicker } from "./datePicker.ts";
import {
  detectPeriod,
  FREE,
  type Period,
  PeriodFilterEndTimeDate,
  periodKeys,
  periodOf,
  ROLLING,
} from "./periods.ts";

export {
  PeriodFilterEndTimeDate,
  PeriodFilterWeekStartDate,
  PeriodFilterZeroTimeDate,
} from "./periods.ts";

interface PeriodScreen {
  from: DateTimePicker;
  to?: DateTimePicker;
  /** Reads the whole filter and reloads the list. */
  GetParamsForFilter?: () => void;
}

let screen: PeriodScreen | undefined;

/** Connects the period select of the page with its pickers. They tell it of dates that are edited by hand. */
export function usePeriodFilter(parts: PeriodScreen): void {
  screen = parts;
  const periods = select();
  periods?.addEventListener("change", () => PeriodFilterApply(periods.value));
  document.querySelector(".j-time-events-logs")?.addEventListener("change", ({ target }) => {
    if (periods && target !== periods) periods.value = FREE;
  });
}

export function PeriodFilterIsRealTime(): boolean {
  return (
    document.querySelector<HTMLInputElement>('.j-watch-in-real-time [name="real-time"]')?.checked ?? false
  );
}

export function PeriodFilterOptions(): readonly string[] {
  return periodKeys(PeriodFilterIsRealTime());
}

export function PeriodFilterDefaultKey(): string {
  return PeriodFilterIsRealTime() ? "today" : FREE;
}

export function PeriodFilterLangValue(key: string): string {
  return textUnder(LANG_FILE.controllerEventsPage?.table?.periodValues, key) ?? key;
}

/** Fills the select with the presets of the current mode. */
export function DrawPeriodFilter(key?: string): void {
  const periods = select();
  const keys = PeriodFilterOptions();
  periods?.replaceChildren(...keys.map((key) => new Option(PeriodFilterLangValue(key), key)));
  if (periods) periods.value = key && keys.includes(key) ? key : PeriodFilterDefaultKey();
}

export function PeriodFilterRange(key: string): Period | undefined {
  return periodOf(key, PeriodFilterIsRealTime());
}

/** Puts a preset into the pickers and reloads the list. */
export function PeriodFilterApply(key: string): void {
  const period = PeriodFilterRange(key);
  if (!period || !screen) return;
  setDates(period);
  screen.GetParamsForFilter?.();
}

/**
 * Lets the pickers follow the clock: after midnight "Today" is another day. Nothing while the user sets dates. The last hour
 * and the last 24 go on each moment, unless only the `days` count.
 */
export function PeriodFilterFollow(pace?: "days"): Period | undefined {
  const isEdited = document.querySelector(".j-time-events-logs input:focus, .flatpickr-calendar.open");
  const key = select()?.value ?? FREE;
  const isKept = isEdited || (pace === "days" && ROLLING.includes(key));
  const period = isKept ? undefined : PeriodFilterRange(key);
  if (period) setDates(period);
  return period;
}

/** The preset that the pickers show. */
export function PeriodFilterDetectKey(): string | undefined {
  const from = screen?.from.time;
  return from === undefined ? undefined : detectPeriod(from, screen?.to?.time, PeriodFilterIsRealTime());
}

/** Puts saved dates back into the pickers. In real time there are none. */
export function PeriodFilterRestoreDates(fromCookie: string, toCookie: string): void {
  const fromDate = PeriodFilterReadDateCookie(fromCookie);
  if (PeriodFilterIsRealTime() || !fromDate) return;
  const toDate = PeriodFilterReadDateCookie(toCookie);
  setDates({ fromDate, toDate: toDate && toDate > fromDate ? toDate : PeriodFilterEndTimeDate() });
}

export function PeriodFilterReadDateCookie(name: string): Date | undefined {
  const time = Number(readCookie(name));
  return time > 0 ? new Date(time) : undefined;
}

function setDates({ fromDate, toDate }: Period): void {
  if (!screen) return;
  screen.from.time = fromDate.getTime();
  if (toDate && screen.to) screen.to.time = toDate.getTime();
}

function select(): HTMLSelectElement | null {
  return document.querySelector(".j-period-select");
}
