/*
 * Holds the start and end pickers of the events log and gives them their default period.
 * InitDatetimepickerEventsLog has to run first, since both pickers are unset until then.
 */
import { find } from "../../runtime/dom.ts";
import { MILLISECONDS_IN_DAY } from "../../runtime/time.ts";
import { DateTimePicker } from "../../widgets/datePicker.ts";
import {
  PeriodFilterEndTimeDate,
  PeriodFilterIsRealTime,
  PeriodFilterZeroTimeDate,
} from "../../widgets/periodFilter.ts";
import type { Period } from "../../widgets/periods.ts";

export let from: DateTimePicker;
export let to: DateTimePicker;

/** What they accept counts from now: the page may stay open overnight. */
export function InitDatetimepickerEventsLog(): void {
  from = new DateTimePicker(dateField("from-date"), { latest: () => Date.now() });
  to = new DateTimePicker(dateField("to-date"), {
    // Asked for as a function, so that the end's lower bound moves along whenever the start is
    // changed.
    earliest: () => from.time,
    latest: () => Date.now() + MILLISECONDS_IN_DAY,
  });
}

export function dateField(name: "from-date" | "to-date"): HTMLInputElement {
  return find(`.j-time-events-logs [name="${name}"]`);
}

/**
 * Outside real time the period starts exactly 24 hours before now, not at a midnight.
 */
function todayDateTime(): Required<Period> {
  const fromDate = PeriodFilterIsRealTime()
    ? PeriodFilterZeroTimeDate()
    : new Date(Date.now() - MILLISECONDS_IN_DAY);
  return { fromDate, toDate: PeriodFilterEndTimeDate() };
}

export function defaultTimeToPage(): void {
  const { fromDate, toDate } = todayDateTime();
  from.time = fromDate.getTime();
  to.time = toDate.getTime();
}
