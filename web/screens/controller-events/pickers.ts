import type { Person } from "../../../src/routes/mangment/workersController.ts";
import { readCookie } from "../../runtime/cookies.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { trunc } from "../../runtime/text.ts";
import { EventsTypesForFilterGlobal } from "../../widgets/eventTypes.ts";
import { Picker } from "../../widgets/picker.ts";

export let persons: Picker;
export let eventTypes: Picker;

export async function getEmployees(): Promise<void> {
  const all = { id: 0, text: LANG_FILE.employee.filter.all };
  persons = new Picker(find<HTMLSelectElement>(".j-employees"), { options: [all], all: "0" });
  const { ok, reply } = await QueryAjax<Person[]>({
    url: "employees/all/short/department/all",
    method: "GET",
  });
  const everybody = ((ok && reply.data) || []).map(({ id, fullName, imgDist: picture }) => {
    const fullText = fullName || "-";
    return { id, text: trunc(fullText), fullText, picture };
  });
  persons.setOptions([all, ...everybody]);
  restore(persons, "selectedEmployees");
}

export function DarwEventsTypes(): void {
  const options = EventsTypesForFilterGlobal.map(({ type, event, color }) => ({
    id: type,
    text: event,
    colour: color,
  }));
  eventTypes = new Picker(find<HTMLSelectElement>(".j-events-types"), { options, all: "all" });
  restore(eventTypes, "selectedEventsTypes");
}

function restore(picker: Picker, cookie: string): void {
  const saved = readCookie(cookie);
  if (saved && saved !== "null") picker.select(saved.split(","));
  picker.isEnabled = true;
}

/** Nothing while there is no restriction. */
export function restriction({ value, all = "" }: Picker): string[] | undefined {
  return value.length && !value.includes(all) ? value : undefined;
}
