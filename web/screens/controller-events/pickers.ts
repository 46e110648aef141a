/*
 * Makes the pickers of people and event types and restores what was chosen in them from cookies.
 * Until its function has run, each picker is unset.
 */
import type { Person } from "../../../src/routes/mangment/workersController.ts";
import { readCookie } from "../../runtime/cookies.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { eventTypeChoices, personChoice } from "../../widgets/choices.ts";
import { Picker } from "../../widgets/picker.ts";

export let persons: Picker;
export let eventTypes: Picker;

export async function getEmployees(): Promise<void> {
  const all = { id: 0, text: LANG_FILE.employee.filter.all };
  // Made with the one entry for everybody before the request, so that other code finds a picker
  // while the people are on their way.
  persons = new Picker(find<HTMLSelectElement>(".j-employees"), { options: [all], all: "0" });
  const { ok, reply } = await QueryAjax<Person[]>({
    url: "employees/all/short/department/all",
    method: "GET",
  });
  // After a failed request just the entry for everybody is left.
  persons.setOptions([all, ...((ok && reply.data) || []).map(personChoice)]);
  restore(persons, "selectedEmployees");
}

export function DarwEventsTypes(): void {
  const field = find<HTMLSelectElement>(".j-events-types");
  eventTypes = new Picker(field, { options: eventTypeChoices(), all: "all" });
  restore(eventTypes, "selectedEventsTypes");
}

function restore(picker: Picker, cookie: string): void {
  const saved = readCookie(cookie);
  // The text "null" is how an empty choice is stored. "4,9" selects the entries "4" and "9".
  if (saved && saved !== "null") picker.select(saved.split(","));
  picker.isEnabled = true;
}

/** Nothing while there is no restriction. */
export function restriction({ value, all = "" }: Picker): string[] | undefined {
  // The entry for all outweighs the others: with "0" for all, "0" and "5" together give no
  // restriction, while "5" alone gives just that one.
  return value.length && !value.includes(all) ? value : undefined;
}
