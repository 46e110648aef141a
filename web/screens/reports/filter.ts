/*
 * Turns the state of the report filter into one ReportParameters object, and opens or closes the
 * filter. getParamsFromGeneralFilter checks the fields and answers undefined when they can't be
 * used, so callers stop there; readFilter takes the values as they are. Dates come from the
 * pickers and ids from the lists, so both must have been created before anything is read.
 */
import { find } from "../../runtime/dom.ts";
import { CreateCalendar } from "../../runtime/durations.ts";
import { Form } from "../../runtime/forms.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { ShowMessage } from "../../runtime/messages.ts";
import { optional } from "../../runtime/readers.ts";
import { doorTimeOf } from "../../runtime/time.ts";
import { money } from "../../widgets/money.ts";
import { from, to } from "./dates.ts";
import { controllers, departmentId, entitys, eventTypes, persons } from "./lists.ts";
import type { ReportParameters, ReportType } from "./parameters.ts";

const box = find(".j-report-filter-box");

/**
 * The type argument is the caller's word: the value is cast, not checked. One input of that name
 * has to be checked already.
 */
export function chosen<T extends string>(name: string): T {
  return find<HTMLInputElement>(`[name="${name}"]:checked`, box).value as T;
}

export function chosenReport(): ReportType {
  return chosen("menu");
}

/** What the filter asks for, unless a field can't be taken. */
export function getParamsFromGeneralFilter(): ReportParameters | undefined {
  const dates = { "from-date": from.read, "to-date": to.read };
  const form = new Form(box, { ...dates, "tariff-currency-input": optional(money) });
  const fields = form.read();
  if (!fields) {
    if (!form.field("from-date").value || !form.field("to-date").value) ShowMessage("error", "EMPTY_INPUT");
    // Disabled fields don't count, so the filter isn't opened for a field of another kind of
    // report.
    if (box.querySelector(".j-param-filter [aria-invalid=true]:enabled")) {
      openFilter(true);
      // Only now can the field take the focus.
      form.read();
    }
    return undefined;
  }
  const parameters = readFilter();
  // Equal dates pass; only a start after the end is refused, and the mark goes to the end.
  if (parameters.fromDate <= parameters.toDate) return parameters;
  form.refuse("to-date", LANG_FILE.field.dateRange);
  return undefined;
}

/** Reads the filter as it stands, without judging its fields. */
export function readFilter(): ReportParameters {
  // A picker without a time counts as 0, so an empty date doesn't stop the reading.
  const fromDate = doorTimeOf(from.time ?? 0);
  const toDate = doorTimeOf(to.time ?? 0);
  const isTicked = (name: string) => find<HTMLInputElement>(`[name="${name}"]`, box).checked;
  // The browser counts the minutes behind UTC, so the sign is turned for utcOffset: two hours
  // ahead of UTC gives -120 and becomes 120.
  return {
    fromDate,
    toDate,
    workZoneState: chosen("work-zone"),
    departmentId: departmentId(),
    includeSubDepartments: isIncludeSubDepartments(box),
    groupByDepartments: isTicked("group-by-departments"),
    tariffSelect: find<HTMLSelectElement>('[name="tariff-select"]', box).value,
    tariffCurrencyInput: find<HTMLInputElement>('[name="tariff-currency-input"]', box).value.trim(),
    selectedPersons: persons.chosen,
    selectedEventsTypes: eventTypes.value,
    includeDelPersons: chosen("include-del-persons"),
    lunchTime: chosen("lunch-time"),
    selectedEntitys: entitys.chosen,
    selectedCntrlrs: controllers.chosen,
    utcOffset: -new Date().getTimezoneOffset(),
    calendar: CreateCalendar(fromDate, toDate),
  };
}

/**
 * A box that is ticked but disabled counts as not ticked.
 */
export function isIncludeSubDepartments(filter: HTMLElement): boolean {
  return find<HTMLInputElement>('[name="include-sub-departments"]', filter).matches(":checked:enabled");
}

/** Closed, the filter leaves its room to the figures. */
export function openFilter(isOpen: boolean): void {
  find(".j-param-filter").hidden = !isOpen;
  // The class has to change together with the hidden state, since the click handler of this button
  // reads it to know which way to switch.
  const button = find(".j-btn-filter");
  button.classList.toggle("active", isOpen);
  button.ariaExpanded = String(isOpen);
}
