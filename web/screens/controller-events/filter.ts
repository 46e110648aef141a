/*
 * Turns the dates, the pickers and the real-time switch into a filter for the journal, and keeps
 * the choice in cookies. Saving and clearing both end by listing anew, so the table follows what
 * was just stored. The real-time path sets the default dates before it reads the fields, because
 * it goes through the same reading as a chosen period. The date fields and both pickers must exist
 * before the filter is read, saved or cleared.
 */
import { readCookie, writeCookie } from "../../runtime/cookies.ts";
import { find } from "../../runtime/dom.ts";
import { clearMarks, Form } from "../../runtime/forms.ts";
import { ShowMessage } from "../../runtime/messages.ts";
import { doorTimeOf } from "../../runtime/time.ts";
import { DrawPeriodFilter, PeriodFilterIsRealTime } from "../../widgets/periodFilter.ts";
import { dateField, defaultTimeToPage, from, to } from "./dates.ts";
import { GetSystemLog } from "./journal.ts";
import { eventTypes, persons, restriction } from "./pickers.ts";
import {
  EventsRealTimeInterval,
  GetEventsRealTimeInterval,
  intervalOf,
  ScheduleEventsLogUpdate,
  UpdateRealTimeControls,
  useInterval,
} from "./realTime.ts";

const fields = ["from-date", "to-date"] as const;

/** Reads the whole filter and lists what passes it. */
export async function GetParamsForFilter(): Promise<void> {
  const dates = new Form(find(".j-time-events-logs"), { "from-date": from.read, "to-date": to.read }).read();
  if (!dates) {
    // Only an empty field gets this message. If both are filled and one still can't be read,
    // nothing is listed and no message comes from here.
    if (fields.some((name) => !dateField(name).value)) ShowMessage("error", "EMPTY_INPUT");
    return;
  }
  const { "from-date": fromDate = 0, "to-date": toDate } = dates;
  const filter = {
    fromDate: doorTimeOf(fromDate),
    // In real time there is no end.
    toDate: toDate && doorTimeOf(toDate),
    selectedPersons: restriction(persons),
    selectedEventsTypes: restriction(eventTypes),
  };
  // A new filter starts on the first page, as the old page number means nothing in another result.
  await GetSystemLog(filter, true);
}

/** What happens now is listed from a start on; only the past has an end. */
export async function GetEventsInRealTime(): Promise<void> {
  showMode();
  // Must come before the filter is read below, or the list would start from the dates of the
  // former period.
  defaultTimeToPage();
  DrawPeriodFilter();
  ScheduleEventsLogUpdate();
  await GetParamsForFilter();
}

export function getFilterFromCockie(): void {
  // Real time is on unless it was switched off expressly: a missing cookie counts as on.
  realTimeSwitch().checked = readCookie("isWatchInRealTime") !== "false";
  useInterval(intervalOf(readCookie("eventsRealTimeInterval")));
  showMode();
}

export async function saveFilterInCookie(): Promise<void> {
  const isRealTime = PeriodFilterIsRealTime();
  // Puts the field right before saving: "0" or "abc" becomes 3, and that is the number the cookie
  // gets.
  useInterval(GetEventsRealTimeInterval());
  const isSaved = save({
    selectedEventsTypes: eventTypes.value.join() || null,
    // Until everybody is on offer, nobody can have been chosen.
    ...(persons.isEnabled && { selectedEmployees: persons.value.join() || null }),
    isWatchInRealTime: isRealTime,
    eventsRealTimeInterval: EventsRealTimeInterval,
    inputFromDate: isRealTime ? null : from.time,
    inputToDate: isRealTime ? null : to.time,
  });
  if (isSaved) ShowMessage("success", "FILTER_SAVE_OK", "ok");
  else ShowMessage("error", "ERROR_VLIDATION");
  // The mode was read once at the start, so what is listed fits what was saved.
  await (isRealTime ? GetEventsInRealTime() : GetParamsForFilter());
}

export async function clearFilteCookie(): Promise<void> {
  eventTypes.select(["all"]);
  persons.select(["0"]);
  // Switched on before the listing below, which works in real time.
  realTimeSwitch().checked = true;
  useInterval();
  save({
    selectedEventsTypes: null,
    selectedEmployees: null,
    isWatchInRealTime: true,
    eventsRealTimeInterval: null,
    inputFromDate: null,
    inputToDate: null,
  });
  ShowMessage("success", "FILTER_CLEAR_OK", "ok");
  await GetEventsInRealTime();
}

/** Shows the fields of the mode. */
function showMode(): void {
  const isRealTime = PeriodFilterIsRealTime();
  find(".j-time-events-logs").hidden = false;
  find(".j-to-date-box").hidden = isRealTime;
  from.isEnabled = true;
  to.isEnabled = !isRealTime;
  // Marks left from the other mode would point at fields that no longer matter.
  for (const name of fields) clearMarks(dateField(name));
  UpdateRealTimeControls();
}

function realTimeSwitch(): HTMLInputElement {
  return find('.j-watch-in-real-time [name="real-time"]');
}

/** The text "null" stands for no value. False when the browser didn't take one of them. */
function save(values: Record<string, unknown>): boolean {
  // One refused cookie doesn't stop the others, as the outcomes are looked at only after all were
  // written. A false value is kept as "false"; just null and undefined become "null".
  const outcomes = Object.entries(values).map(([name, value]) => writeCookie(name, String(value ?? null)));
  return !outcomes.includes(false);
}
