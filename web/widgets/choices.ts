import type { Person } from "../../src/routes/mangment/workersController.ts";
import { trunc } from "../runtime/text.ts";
import { EventsTypesForFilterGlobal } from "./eventTypes.ts";
import type { Choice } from "./picker.ts";

/* What many pickers offer. */

export function personChoice({ id, fullName, imgDist }: Person): Choice {
  const fullText = fullName || "-";
  return { id, text: trunc(fullText), fullText, picture: imgDist };
}

/** With "all" as the first one. */
export function eventTypeChoices(): Choice[] {
  return EventsTypesForFilterGlobal.map(({ type, event, color }) => ({
    id: type,
    text: event,
    colour: color,
  }));
}
