import { nameFinder } from "./vantelTypes.ts";

/** The code of a record that holds a card number. */
export const KEY_NUMBER = 0x55;

export const colorEvent = {
  LIME: "#1ec7620f",
  RED: "#c71e1e0f",
  YELLOW: "#ffc80026",
  AQUA: "#85D3CA38",
  FUCHSIA: "#f858f838",
  OLIVE: "#80800038",
  GRAY: "#FFFFFF38",
} as const;

const { LIME, RED, YELLOW, AQUA, FUCHSIA, OLIVE, GRAY } = colorEvent;

/** The numbers are stored in databases. */
export const events = {
  EVENT_OPENED_WITH_BUTTON: { number: 0, codes: [0x00, 0x01], holds: "address", color: LIME },
  EVENT_KEY_NOT_FOUND: { number: 1, codes: [0x02, 0x03], holds: "address", color: RED },
  EVENT_KEY_FOUND_DOOR_UNLOCKED: { number: 2, codes: [0x04, 0x05], holds: "address", color: LIME },
  EVENT_KEY_FOUND_ACCESS_DENIED: { number: 3, codes: [0x06, 0x07], holds: "address", color: YELLOW },
  EVENT_OPENED_WITH_RS485: { number: 4, codes: [0x08, 0x09], holds: "address", color: YELLOW },
  EVENT_DOOR_LOCKED: { number: 5, codes: [0x0a, 0x0b], holds: "address", color: RED },
  EVENT_DOOR_HACKED: { number: 6, codes: [0x0c, 0x0d], holds: "address", color: RED },
  EVENT_DOOR_FREE: { number: 7, codes: [0x0e, 0x0f], holds: "address", color: RED },
  EVENT_ENTER_SUCCESS: { number: 8, codes: [0x10, 0x11], holds: "address", color: LIME },
  EVENT_SENSOR1: { number: 9, codes: [0x12], holds: "flags", color: AQUA },
  EVENT_SENSOR2: { number: 10, codes: [0x13], holds: "flags", color: AQUA },
  EVENT_REBOOT: { number: 11, codes: [0x14], holds: "address", color: AQUA },
  EVENT_POWER: { number: 12, codes: [0x15], holds: "flags", color: AQUA },
  EVENT_BUTTON_LOCKED: { number: 13, codes: [0x16, 0x17], holds: "address", color: YELLOW },
  EVENT_DUPLICATE_ENTER: { number: 14, codes: [0x1a, 0x1b], holds: "address", color: RED },
  EVENT_TRIGGER_LOCKED: { number: 15, codes: [0x1c, 0x1d], holds: "address", color: LIME },
  EVENT_TRIGGER_UNLOCKED: { number: 16, codes: [0x1e, 0x1f], holds: "address", color: LIME },
  EVENT_DOOR_OPENED: { number: 17, codes: [0x20, 0x21], holds: "address", color: YELLOW },
  EVENT_DOOR_CLOSED: { number: 18, codes: [0x22, 0x23], holds: "address", color: YELLOW },
  EVENT_POWER_CONTROL: { number: 19, codes: [0x24], holds: "flags", color: AQUA },
  EVENT_MODE_CHANGED: { number: 20, codes: [0x25], holds: "flags", color: AQUA },
  EVENT_FIRE: { number: 21, codes: [0x26], holds: "flags", color: FUCHSIA },
  EVENT_GUARD: { number: 22, codes: [0x27], holds: "flags", color: AQUA },
  EVENT_GATEWAY_ENTER: { number: 23, codes: [0x30, 0x31], holds: "address", color: LIME },
  EVENT_GATEWAY_LOCKED: { number: 24, codes: [0x32, 0x33], holds: "address", color: RED },
  EVENT_GATEWAY_UNLOCKED: { number: 25, codes: [0x34, 0x35], holds: "address", color: LIME },
  EVENT_ENTER_DENIED: { number: 26, codes: [0x36, 0x37], holds: "address", color: YELLOW },
  EVENT_HOTEL_MODE_CHANGED: { number: 27, codes: [0x40], holds: "flags", color: OLIVE },
  EVENT_HOTEL_CARDS_PROCESSING: { number: 28, codes: [0x41], holds: "flags", color: OLIVE },
  EVENT_KEY_NUMBER: { number: 29, codes: [KEY_NUMBER], holds: "card", color: GRAY },
  EVENT_ENTER_TIMEOUT: { number: 30, codes: [0x28, 0x29], holds: "address", color: YELLOW },
} as const;

export type EventTypeName = keyof typeof events;

const names = Object.keys(events) as EventTypeName[];
export const namesByCode = new Map(
  names.flatMap((name) => events[name].codes.map((code) => [code as number, name])),
);

function column<Column extends "number" | "color">(key: Column) {
  return Object.fromEntries(names.map((name) => [name, events[name][key]])) as {
    readonly [Name in EventTypeName]: (typeof events)[Name][Column];
  };
}

const numbers = column("number");
const colors = column("color");

export const EventType = { ...numbers, getNameByCode: nameFinder(numbers) } as const;

export const EventTypeColor = {
  ...colors,
  getColorByType(name: unknown): string {
    return names.includes(name as EventTypeName) ? colors[name as EventTypeName] : GRAY;
  },
} as const;
