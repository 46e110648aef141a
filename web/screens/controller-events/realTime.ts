/*
 * Keeps the interval of the real-time updates and runs the poll that refreshes the journal. The
 * number in force and the text of the field are separate, so the functions here carry one over to
 * the other.
 */
import { find } from "../../runtime/dom.ts";
import { Poll } from "../../runtime/polls.ts";
import { MILLISECONDS_IN_SECOND } from "../../runtime/time.ts";
import { PeriodFilterIsRealTime } from "../../widgets/periodFilter.ts";
import { refresh } from "./journal.ts";

const EventsRealTimeIntervalDefault = 3;
/** A timer set to more would run out at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** In seconds. */
export let EventsRealTimeInterval = EventsRealTimeIntervalDefault;

/**
 * An interval of 3 waits 3000 ms; from 2147484 seconds on the limit of the timer is used instead.
 */
const updates = new Poll(
  () => refresh(true),
  () => Math.min(EventsRealTimeInterval * MILLISECONDS_IN_SECOND, LONGEST_TIMER_MS),
);

/** Lets the field show what is in force. */
export function useInterval(seconds = EventsRealTimeIntervalDefault): void {
  EventsRealTimeInterval = seconds;
  intervalField().value = String(EventsRealTimeInterval);
}

export function changeInterval(): void {
  // Unlike useInterval this leaves the field as typed, even when the default is taken in place of
  // its text.
  EventsRealTimeInterval = GetEventsRealTimeInterval();
  ScheduleEventsLogUpdate();
}

export function GetEventsRealTimeInterval(): number {
  return intervalOf(intervalField().value);
}

export function UpdateRealTimeControls(): void {
  const isRealTime = PeriodFilterIsRealTime();
  intervalField().disabled = !isRealTime;
  find(".j-interval-box").classList.toggle("j-interval-disabled", !isRealTime);
  find<HTMLButtonElement>(".j-filter-apply").disabled = isRealTime;
}

export function ScheduleEventsLogUpdate(): void {
  if (PeriodFilterIsRealTime()) void updates.start();
  else updates.stop();
}

export function intervalOf(text = ""): number {
  const seconds = Number.parseInt(text, 10);
  // Text that isn't a number gives NaN, which fails the comparison and so takes the default, like
  // 0 or less. "15s" still counts as 15, and "2.9" as 2.
  return seconds >= 1 ? seconds : EventsRealTimeIntervalDefault;
}

function intervalField(): HTMLInputElement {
  return find(".j-interval-input");
}
