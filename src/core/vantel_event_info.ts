import { Log } from "../utils/logger.ts";
import { type BasicResponse, failure, ok } from "../utils/response.ts";
import { type EventTypeName, events, KEY_NUMBER, namesByCode } from "./eventTypes.ts";
import { BCDToDec } from "./helpers.ts";
import { messageLine } from "./systemLogMessage.ts";

export { colorEvent, EventType, EventTypeColor } from "./eventTypes.ts";

const log = new Log("VANTEL_EVENT", undefined);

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

type EventDirection = keyof typeof EventSourceNum;

function opposite<Inside, Outside>(direction: unknown, inside: Inside, outside: Outside): Inside | Outside {
  if (direction === inside) return outside;
  if (direction !== outside) log.error(messageLine("VANTEL_EVENT_UNKNOWN_DIRECTION"));
  return inside;
}

/* Records */

interface EventTime {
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
    address: holds === "address" || holds === "cell" ? word : 0,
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
