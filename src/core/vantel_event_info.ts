import { type BasicResponse, failure, ok } from "../utils/response.ts";
import { BCDToDec } from "./helpers.ts";
import { messageLine } from "./systemLogMessage.ts";
import { nameFinder } from "./vantelTypes.ts";

/*
 * One record of a controller's journal, 8 bytes:
 *
 *   0     event code; of a pair of codes the even one is an entry and the odd one an exit
 *   1-2   an address (of a card event: of the card's cell) or, for a change of state, flags
 *   3-7   month, day, hours, minutes, seconds in BCD
 *
 * A key-number record (0x55) holds a card number in bytes 2 to 7. The controller writes it just before the
 * record of the event that the card caused, which brings the time.
 */
const RECORD_LENGTH = 8;
const KEY_NUMBER = 0x55;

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
const events = {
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
const namesByCode = new Map(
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

/* Directions */

/** Inside is the entrance, outside the exit. */
export const EventSource = {
  EVENT_SOURCE_INSIDE: 0,
  EVENT_SOURCE_OUTSIDE: 1,
  reverse: (direction: unknown) => opposite(direction, 0, 1),
} as const;

export const EventSourceString = {
  INSIDE: "INSIDE",
  OUTSIDE: "OUTSIDE",
  reverse: (direction: unknown) => opposite(direction, "INSIDE", "OUTSIDE"),
} as const;

export const EventSourceNum = { 0: "INSIDE", 1: "OUTSIDE" } as const;

export type EventDirection = keyof typeof EventSourceNum;

function opposite<Inside, Outside>(direction: unknown, inside: Inside, outside: Outside): Inside | Outside {
  if (direction === inside) return outside;
  if (direction !== outside) console.error(messageLine("VANTEL_EVENT_UNKNOWN_DIRECTION"));
  return inside;
}

/* Records */

export interface EventTime {
  /** Always 0: the record has no year. */
  year: number;
  /** 0 is January. */
  month: number;
  day: number;
  hours: number;
  minutes: number;
  seconds: number;
}

export interface ControllerEvent {
  type: { code: number; name: EventTypeName };
  source: EventDirection;
  sourceStr: (typeof EventSourceNum)[EventDirection];
  address: number;
  flags: number;
  /** The card number of a key-number record, 6 bytes. */
  code?: number[];
  /** Every record has one but the key number. */
  time?: EventTime;
}

export function getEventTypeNameByCode(code: number): EventTypeName {
  const name = namesByCode.get(code);
  if (!name) throw new Error(`Invalid event code: ${code}`);
  return name;
}

export function getEventTypeByCode(code: number): number {
  return events[getEventTypeNameByCode(code)].number;
}

export function getEventSourceByCode(code: number): EventDirection {
  const name = namesByCode.get(code);
  if (!name) throw new Error("Invalid event code");
  return events[name].codes.length === 2 && code % 2 === 0 ? 0 : 1;
}

export function parseEvent(raw: Uint8Array, isWeigandMode = false): BasicResponse<ControllerEvent> {
  try {
    if (raw.length !== RECORD_LENGTH)
      return failure("ERROR_BAD_LENGTH", "Given array is not a valid representation of event", {});
    return ok("Parse done successfully", decode(raw, isWeigandMode));
  } catch (caught) {
    const reason = caught instanceof Error ? caught.message : String(caught);
    return failure("UNEXPTED_ERROR", `Catch parse error: ${reason}`, reason);
  }
}

function decode(raw: Uint8Array, isWeigandMode: boolean): ControllerEvent {
  const [code = 0, high = 0, low = 0] = raw;
  const name = getEventTypeNameByCode(code);
  const source = getEventSourceByCode(code);
  const { number, holds } = events[name];
  const word = high * 256 + low;
  const event = {
    type: { code: number, name },
    source,
    sourceStr: EventSourceNum[source],
    address: holds === "address" ? word : 0,
    flags: holds === "flags" ? word : 0,
  };
  return holds === "card"
    ? { ...event, code: cardNumber(raw, isWeigandMode) }
    : { ...event, time: timeOf(raw) };
}

function cardNumber(raw: Uint8Array, isWeigandMode: boolean): number[] {
  const bytes = [...raw.subarray(2)];
  return isWeigandMode ? [0, 0, 0, ...bytes.slice(3).reverse()] : bytes;
}

function timeOf(raw: Uint8Array): EventTime {
  const [month = 0, day = 0, hours = 0, minutes = 0, seconds = 0] = Array.from(raw.subarray(3), BCDToDec);
  return { year: 0, month: month - 1, day, hours, minutes, seconds };
}

/** Whether a cell of the journal was never written or holds garbage, and is to be passed over. */
export function isEmptyEventRecord(raw: Uint8Array | null | undefined): boolean {
  if (raw?.length !== RECORD_LENGTH) return false;
  const [code = 0] = raw;
  if (code >= KEY_NUMBER) return code > KEY_NUMBER;
  try {
    const { month, day, hours, minutes, seconds } = timeOf(raw);
    return month < 0 || month > 11 || day < 1 || day > 31 || hours > 23 || minutes > 59 || seconds > 59;
  } catch {
    return true;
  }
}
