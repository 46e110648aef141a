import type { ListedZone } from "../../src/routes/mangment/objectsController.ts";
import type { Person } from "../../src/routes/mangment/workersController.ts";
import { namesakesAmong } from "../../src/utils/namesakes.ts";
import { LANG_FILE } from "../runtime/language.ts";
import { trunc } from "../runtime/text.ts";
import { EventsTypesForFilterGlobal } from "./eventTypes.ts";
import type { Choice } from "./picker.ts";
import { createTreeArr, createTreeObject } from "./trees.ts";

/* What many pickers offer. */

/** People who share a name have their personnel numbers beside it. */
export function personChoices(people: readonly Person[], length?: number): Choice[] {
  const namesakes = namesakesAmong(people);
  return people.map((person) => {
    const { id, personalNumber, imgDist: picture } = person;
    const name = person.fullName || "-";
    if (!namesakes.has(person)) return { id, text: trunc(name, length), fullText: name, picture };
    const fullText = `${name} (${personalNumber || `#${id}`})`;
    return { id, text: trunc(fullText, length), fullText, sharedName: name, picture };
  });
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
