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

/** What follows the code in a record. */
type Content =
  | "address"
  /** The address of a card that the controller knows. */
  | "cell"
  | "flags"
  /** A card number. */
  | "card";

/** What is asked about the kinds of events. */
type Trait =
  /** The access journal is made from it. */
  | "passage"
  /** A card is presented. All other events can have a holder, but need none. */
  | "holder"
  /** A door that was opened so is passed by somebody who presented no card. */
  | "cardless"
  /** The door stayed locked. */
  | "refusal";

/** Databases have the number, and the records of controllers the codes. */
function kind<const Number extends number, const Color extends string>(
  number: Number,
  codes: readonly number[],
  color: Color,
  holds: Content,
  ...traits: Trait[]
) {
  return { number, codes, color, holds, traits };
}

type Kind = ReturnType<typeof kind>;

export const events = {
  EVENT_OPENED_WITH_BUTTON: kind(0, [0x00, 0x01], LIME, "address", "passage", "cardless"),
  EVENT_KEY_NOT_FOUND: kind(1, [0x02, 0x03], RED, "address", "passage", "refusal"),
  EVENT_KEY_FOUND_DOOR_UNLOCKED: kind(2, [0x04, 0x05], LIME, "cell", "passage", "holder"),
  EVENT_KEY_FOUND_ACCESS_DENIED: kind(3, [0x06, 0x07], YELLOW, "cell", "passage", "holder", "refusal"),
  EVENT_OPENED_WITH_RS485: kind(4, [0x08, 0x09], YELLOW, "address", "passage", "cardless"),
  EVENT_DOOR_LOCKED: kind(5, [0x0a, 0x0b], RED, "cell"),
  EVENT_DOOR_HACKED: kind(6, [0x0c, 0x0d], RED, "address", "passage"),
  EVENT_DOOR_FREE: kind(7, [0x0e, 0x0f], RED, "address", "passage"),
  EVENT_ENTER_SUCCESS: kind(8, [0x10, 0x11], LIME, "cell", "passage", "holder"),
  EVENT_SENSOR1: kind(9, [0x12], AQUA, "flags"),
  EVENT_SENSOR2: kind(10, [0x13], AQUA, "flags"),
  EVENT_REBOOT: kind(11, [0x14], AQUA, "address"),
  EVENT_POWER: kind(12, [0x15], AQUA, "flags"),
  EVENT_BUTTON_LOCKED: kind(13, [0x16, 0x17], YELLOW, "address"),
  EVENT_DUPLICATE_ENTER: kind(14, [0x1a, 0x1b], RED, "cell", "passage", "holder", "refusal"),
  EVENT_TRIGGER_LOCKED: kind(15, [0x1c, 0x1d], LIME, "cell"),
  EVENT_TRIGGER_UNLOCKED: kind(16, [0x1e, 0x1f], LIME, "cell"),
  EVENT_DOOR_OPENED: kind(17, [0x20, 0x21], YELLOW, "cell", "passage"),
  EVENT_DOOR_CLOSED: kind(18, [0x22, 0x23], YELLOW, "address", "passage"),
  EVENT_POWER_CONTROL: kind(19, [0x24], AQUA, "flags"),
  EVENT_MODE_CHANGED: kind(20, [0x25], AQUA, "flags"),
  EVENT_FIRE: kind(21, [0x26], FUCHSIA, "flags"),
  EVENT_GUARD: kind(22, [0x27], AQUA, "flags"),
  EVENT_GATEWAY_ENTER: kind(23, [0x30, 0x31], LIME, "cell"),
  EVENT_GATEWAY_LOCKED: kind(24, [0x32, 0x33], RED, "cell"),
  EVENT_GATEWAY_UNLOCKED: kind(25, [0x34, 0x35], LIME, "cell"),
  EVENT_ENTER_DENIED: kind(26, [0x36, 0x37], YELLOW, "cell", "passage"),
  EVENT_HOTEL_MODE_CHANGED: kind(27, [0x40], OLIVE, "flags"),
  EVENT_HOTEL_CARDS_PROCESSING: kind(28, [0x41], OLIVE, "flags"),
  EVENT_KEY_NUMBER: kind(29, [KEY_NUMBER], GRAY, "card"),
  EVENT_ENTER_TIMEOUT: kind(30, [0x28, 0x29], YELLOW, "cell"),
} as const;

export type EventTypeName = keyof typeof events;

const names = Object.keys(events) as EventTypeName[];
export const namesByCode = new Map(names.flatMap((name) => events[name].codes.map((code) => [code, name])));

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

/* Each of these takes the number of a kind. */

export const namesCard = asked(({ holds }) => holds === "cell");
export const isPassage = asked(({ traits }) => traits.includes("passage"));
export const needsHolder = asked(({ traits }) => traits.includes("holder"));
export const isCardless = asked(({ traits }) => traits.includes("cardless"));
export const isRefusal = asked(({ traits }) => traits.includes("refusal"));

function asked(question: (kind: Kind) => boolean) {
  const kinds = Object.values(events).filter(question);
  const numbers = new Set<number | undefined>(kinds.map(({ number }) => number));
  return (type?: number) => numbers.has(type);
}
