import { type Dictionary, LANG_FILE, textUnder } from "../runtime/language.ts";

const LIME = "#1ec7620f";
const RED = "#c71e1e0f";
const YELLOW = "#ffc80026";
const AQUA = "#85D3CA38";
const OLIVE = "#80800038";

/** In the order in which pickers list them, with the numbers and the colours that the server gives them. */
const types: [type: number, name: keyof Dictionary["vantelEventInfo"], color: string][] = [
  [8, "EVENT_ENTER_SUCCESS", LIME],
  [1, "EVENT_KEY_NOT_FOUND", RED],
  [2, "EVENT_KEY_FOUND_DOOR_UNLOCKED", LIME],
  [0, "EVENT_OPENED_WITH_BUTTON", LIME],
  [4, "EVENT_OPENED_WITH_RS485", YELLOW],
  [20, "EVENT_MODE_CHANGED", AQUA],
  [18, "EVENT_DOOR_CLOSED", YELLOW],
  [17, "EVENT_DOOR_OPENED", YELLOW],
  [3, "EVENT_KEY_FOUND_ACCESS_DENIED", YELLOW],
  [5, "EVENT_DOOR_LOCKED", RED],
  [6, "EVENT_DOOR_HACKED", RED],
  [7, "EVENT_DOOR_FREE", RED],
  [14, "EVENT_DUPLICATE_ENTER", RED],
  [13, "EVENT_BUTTON_LOCKED", YELLOW],
  [19, "EVENT_POWER_CONTROL", AQUA],
  [24, "EVENT_GATEWAY_LOCKED", RED],
  [23, "EVENT_GATEWAY_ENTER", LIME],
  [25, "EVENT_GATEWAY_UNLOCKED", LIME],
  [26, "EVENT_ENTER_DENIED", YELLOW],
  [21, "EVENT_FIRE", "#f858f838"],
  [22, "EVENT_GUARD", AQUA],
  [27, "EVENT_HOTEL_MODE_CHANGED", OLIVE],
  [28, "EVENT_HOTEL_CARDS_PROCESSING", OLIVE],
  [29, "EVENT_KEY_NUMBER", "#FFFFFF38"],
  [15, "EVENT_TRIGGER_LOCKED", LIME],
  [16, "EVENT_TRIGGER_UNLOCKED", LIME],
  [9, "EVENT_SENSOR1", AQUA],
  [10, "EVENT_SENSOR2", AQUA],
  [11, "EVENT_REBOOT", AQUA],
  [12, "EVENT_POWER", AQUA],
];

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
  ...types.map(([type, name, color]) => ({
    type,
    get event() {
      return eventText(name);
    },
    color,
  })),
];

/** What an event type or a direction is called; its own name when the dictionary lacks it. */
export function eventText(name = ""): string {
  return textUnder(LANG_FILE.vantelEventInfo, name) ?? name;
}
