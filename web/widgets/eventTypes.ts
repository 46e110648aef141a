import { EventType, EventTypeColor } from "../../src/core/eventTypes.ts";
import { LANG_FILE, textUnder } from "../runtime/language.ts";

/** The kinds of events in the order in which pickers list them. */
const names = [
  "EVENT_ENTER_SUCCESS",
  "EVENT_KEY_NOT_FOUND",
  "EVENT_KEY_FOUND_DOOR_UNLOCKED",
  "EVENT_OPENED_WITH_BUTTON",
  "EVENT_OPENED_WITH_RS485",
  "EVENT_MODE_CHANGED",
  "EVENT_DOOR_CLOSED",
  "EVENT_DOOR_OPENED",
  "EVENT_KEY_FOUND_ACCESS_DENIED",
  "EVENT_DOOR_LOCKED",
  "EVENT_DOOR_HACKED",
  "EVENT_DOOR_FREE",
  "EVENT_DUPLICATE_ENTER",
  "EVENT_BUTTON_LOCKED",
  "EVENT_POWER_CONTROL",
  "EVENT_GATEWAY_LOCKED",
  "EVENT_GATEWAY_ENTER",
  "EVENT_GATEWAY_UNLOCKED",
  "EVENT_ENTER_DENIED",
  "EVENT_FIRE",
  "EVENT_GUARD",
  "EVENT_HOTEL_MODE_CHANGED",
  "EVENT_HOTEL_CARDS_PROCESSING",
  "EVENT_KEY_NUMBER",
  "EVENT_TRIGGER_LOCKED",
  "EVENT_TRIGGER_UNLOCKED",
  "EVENT_SENSOR1",
  "EVENT_SENSOR2",
  "EVENT_REBOOT",
  "EVENT_POWER",
] as const;

interface EventChoice {
  type: "all" | number;
  /** Its text, once the dictionary is here. */
  readonly event: string;
  color: string;
}

export const EventsTypesForFilterGlobal: readonly EventChoice[] = [
  {
    type: "all",
    get event() {
      return LANG_FILE.reports.page.timesheet.filter.all;
    },
    color: "#C0C0C0",
  },
  ...names.map((name) => ({
    type: EventType[name],
    get event() {
      return eventText(name);
    },
    color: EventTypeColor[name],
  })),
];

/** What an event type or a direction is called; its own name when the dictionary lacks it. */
export function eventText(name = ""): string {
  return textUnder(LANG_FILE.vantelEventInfo, name) ?? name;
}
