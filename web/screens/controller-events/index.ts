/*
 * Starts the events page once the texts are ready: the table first, then the filter above it, then
 * the picker of event types. The filter calls back to list, refresh, save and clear, and the
 * journal does the asking. The people are loaded on the side, so the first listing doesn't wait
 * for them.
 */
import "./index.css";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { eventTypeChoices } from "../../widgets/choices.ts";
import { PeriodFilterIsRealTime } from "../../widgets/periodFilter.ts";
import { Picker } from "../../widgets/picker.ts";
import { restoreChoice, restriction, WatchFilter } from "../../widgets/watchFilter.ts";
import { watchChoice } from "../../widgets/watchFilterFields.ts";
import { drawTable, GetSystemLog, refresh } from "./journal.ts";

const EVENT_TYPES = "selectedEventsTypes";

document.addEventListener("lang-ready", () => {
  // The listings below open this table, so it has to be there before them.
  drawTable();
  const { apply, events } = LANG_FILE.controllerEventsPage.table;
  const filter = new WatchFilter(find(".j-filter"), {
    cookies: {
      isRealTime: "isWatchInRealTime",
      interval: "eventsRealTimeInterval",
      from: "inputFromDate",
      to: "inputToDate",
      persons: "selectedEmployees",
    },
    interval: 3,
    choices: watchChoice("events-types", events, "j-events-types"),
    applyText: apply,
    list: (fromDate, toDate) =>
      GetSystemLog(
        {
          fromDate,
          toDate,
          selectedPersons: restriction(filter.persons),
          selectedEventsTypes: restriction(eventTypes),
        },
        true,
      ),
    refresh: () => refresh(true),
    // An empty choice is kept as null, which means no restriction.
    kept: () => ({ [EVENT_TYPES]: eventTypes.value.join() || null }),
    clear: () => eventTypes.select(["all"]),
  });
  // The callbacks above use this picker and the filter itself, so none of them may run before both
  // are made.
  const eventTypes = new Picker(find<HTMLSelectElement>(".j-events-types"), {
    options: eventTypeChoices(),
    all: "all",
  });
  restoreChoice(eventTypes, EVENT_TYPES);
  void filter.loadPersons();
  // Whatever else was saved, everything since the start is listed. What happens now stands on the first page.
  void GetSystemLog({ fromDate: filter.fromDate }, PeriodFilterIsRealTime());
});
