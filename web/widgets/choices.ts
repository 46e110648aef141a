import type { ListedZone } from "../../src/routes/mangment/objectsController.ts";
import type { Person } from "../../src/routes/mangment/workersController.ts";
import { LANG_FILE } from "../runtime/language.ts";
import { trunc } from "../runtime/text.ts";
import { EventsTypesForFilterGlobal } from "./eventTypes.ts";
import type { Choice } from "./picker.ts";
import { createTreeArr, createTreeObject } from "./trees.ts";

/* What many pickers offer. */

export function personChoices(people: readonly Person[]): Choice[] {
  const nameOf = distinctNames(people);
  return people.map((person) => {
    const fullText = nameOf(person) || "-";
    return { id: person.id, text: trunc(fullText), fullText, picture: person.imgDist };
  });
}

/** People who share a name are told apart by their numbers. */
export function distinctNames(people: readonly Person[]): (person: Person) => string {
  const counts = new Map<string | null, number>();
  for (const { fullName } of people) counts.set(fullName, (counts.get(fullName) ?? 0) + 1);
  return ({ id, fullName, personalNumber }) =>
    (counts.get(fullName) ?? 0) > 1 ? `${fullName} (${personalNumber || `#${id}`})` : (fullName ?? "");
}

const NO_COLOUR = "#ced4da";

export function allZones(): Choice {
  return { id: -1, text: LANG_FILE.reports.page.timesheet.filter.all, colour: NO_COLOUR };
}

/** Indented by their place in the tree. A chosen one tells what it lies in. */
export function zoneChoices(zones: ListedZone[]): Choice[] {
  return createTreeArr(0, 0, createTreeObject(zones)).map(({ id, name, breadcrumb, color }) => ({
    id,
    text: name || "-",
    chosenText: trunc(breadcrumb.slice("->".length)),
    colour: color ?? NO_COLOUR,
  }));
}

/** The kinds of events to choose from, with "all" as the first one. */
export function eventTypeChoices(): Choice[] {
  return EventsTypesForFilterGlobal.map(({ type, event, color }) => ({
    id: type,
    text: event,
    colour: color,
  }));
}
