import type { NewControllerEvent } from "../../models/controllerEvent.ts";
import { attempt, type BasicResponse, isOk, ok, unwrap } from "../../utils/response.ts";
import type { IncomingEvent } from "../accessGatewayClass.ts";
import { toHexString } from "../helpers.ts";
import { type ControllerEvent, EventSource, EventType } from "../vantel_event_info.ts";
import { cardSize, isEmptyCardCell } from "./cardCells.ts";
import { answerOf } from "./command.ts";
import { fixFutureEventTime } from "./eventRing.ts";
import { handleFireEvent, handleRestart } from "./fire.ts";
import { log } from "./log.ts";
import { CARDS_BASE_ADDRESS, readMemory, SETTINGS_BLOCK } from "./memory.ts";
import type { Bus, Controller } from "./types.ts";

/** A record of a controller's journal, and where it stands in the ring. */
export type JournalRecord = ControllerEvent & { addrInBank: number };

type DatedRecord = JournalRecord & { epochTime: number };

/** A record with its card and its time, ready to be stored. */
export interface PreparedEvent extends IncomingEvent {
  type: ControllerEvent["type"];
  addrInBank: number;
  flags: number;
}

/** Where the journal's reading stands in our tables, and how far it has got with the events to be stored. */
export interface JournalProgress {
  from: number | null;
  to: number;
}

/** What the access journal is made from. */
const accessTypes: readonly number[] = [
  EventType.EVENT_OPENED_WITH_BUTTON,
  EventType.EVENT_KEY_NOT_FOUND,
  EventType.EVENT_KEY_FOUND_DOOR_UNLOCKED,
  EventType.EVENT_KEY_FOUND_ACCESS_DENIED,
  EventType.EVENT_OPENED_WITH_RS485,
  EventType.EVENT_DOOR_HACKED,
  EventType.EVENT_DOOR_FREE,
  EventType.EVENT_ENTER_SUCCESS,
  EventType.EVENT_DUPLICATE_ENTER,
  EventType.EVENT_DOOR_OPENED,
  EventType.EVENT_DOOR_CLOSED,
  EventType.EVENT_ENTER_DENIED,
];

/** Events with the address of a card that the controller knows. */
const cardTypes: readonly number[] = [
  EventType.EVENT_KEY_FOUND_DOOR_UNLOCKED,
  EventType.EVENT_KEY_FOUND_ACCESS_DENIED,
  EventType.EVENT_DOOR_LOCKED,
  EventType.EVENT_ENTER_SUCCESS,
  EventType.EVENT_TRIGGER_LOCKED,
  EventType.EVENT_TRIGGER_UNLOCKED,
  EventType.EVENT_DOOR_OPENED,
  EventType.EVENT_DUPLICATE_ENTER,
  EventType.EVENT_GATEWAY_ENTER,
  EventType.EVENT_GATEWAY_LOCKED,
  EventType.EVENT_GATEWAY_UNLOCKED,
  EventType.EVENT_ENTER_DENIED,
  EventType.EVENT_ENTER_TIMEOUT,
];

export function isAccessEventType(code: number): boolean {
  return accessTypes.includes(code);
}

/**
 * Stores the new records of a journal, and hands those about the door to the access gateway. After a failure nothing
 * has changed: the same records, read again, give the same events. Answers up to where the journal counts as read.
 */
export async function preapareAndPushEvents(
  controller: Controller,
  bus: Bus,
  records: readonly JournalRecord[],
  { from, to }: JournalProgress,
): Promise<BasicResponse<number>> {
  const { dated, waiting, last } = dateRecords(controller, records);
  // People may be in danger: their doors don't wait for the cards to be looked up.
  for (const { type, flags, epochTime } of dated)
    if (type.code === EventType.EVENT_FIRE) handleFireEvent(controller, { flags, time: epochTime });
    else if (type.code === EventType.EVENT_REBOOT) handleRestart(controller);

  const cards = new PresentedCards(controller, bus);
  const prepared: PreparedEvent[] = [];
  for (const record of dated) prepared.push(prepare(controller, record, await cards.codeOf(record)));
  // After a restart the waiting record is read once more.
  const readTo = waiting?.addrInBank ?? to;
  const stored = await storeAccepted(controller, prepared, { from, to: readTo });
  if (!isOk(stored)) return stored as BasicResponse<never>;
  controller.pendingKeyNumberEvent = waiting;
  controller.lastEventTime = last;
  controller.lastCardCodeInBatch = cards.last;
  for (const event of stored.data) controller.services.accessGate.pushEvent(event);
  return ok("Event processing done", readTo);
}

/** Records have no milliseconds: those within one second of the door's clock are put 100 ms apart to keep their order. */
export interface EventStamp {
  second: number;
  milliseconds: number;
}

/**
 * Gives each record its time. A card number has none of its own: it waits for the next record, which can come minutes
 * later.
 */
function dateRecords(controller: Controller, records: readonly JournalRecord[]) {
  const offset = controller.props.utcTimeZone.GMTOffset;
  const dated: DatedRecord[] = [];
  let waiting = controller.pendingKeyNumberEvent;
  let last = controller.lastEventTime;
  for (const record of records) {
    const second = secondOf(record, controller, offset);
    if (second === undefined) {
      if (waiting) dated.push({ ...waiting, epochTime: serverTime(controller, waiting, offset) });
      waiting = record;
      continue;
    }
    last = { second, milliseconds: (second === last?.second ? last.milliseconds : 0) + 100 };
    const epochTime = last.second + last.milliseconds;
    if (waiting) dated.push({ ...waiting, epochTime });
    dated.push({ ...record, epochTime });
    waiting = null;
  }
  return { dated, waiting, last };
}

/** Records have no year either. */
function secondOf({ time }: JournalRecord, { time: clock }: Controller, offset = 0): number | undefined {
  if (!time) return undefined;
  const { month, day, hours, minutes, seconds } = time;
  const year = new Date(Date.now() + offset).getUTCFullYear();
  const isOfLastYear = clock !== undefined && month > clock.iso.month;
  return fixFutureEventTime(Date.UTC(isOfLastYear ? year - 1 : year, month, day, hours, minutes, seconds));
}

function serverTime({ props }: Controller, { type }: JournalRecord, offset: number | undefined): number {
  const details = `CONTROLLER S/N: [${props.serial}]  EVENT: [${type.name}]`;
  log.report("PREPARE_PUSH_EVENTS", "PREPARE_PUSH_EVENTS_NO_TIME", details);
  if (offset === undefined) log.report("PREPARE_PUSH_EVENTS", "PREPARE_PUSH_EVENTS_NOT_OFFSET");
  return Date.now() + (offset ?? 0);
}

/** Finds out which card each event belongs to. The controller writes its number before the event itself. */
class PresentedCards {
  last: string | null;

  constructor(
    private readonly controller: Controller,
    private readonly bus: Bus,
  ) {
    this.last = controller.lastCardCodeInBatch;
  }

  async codeOf(record: JournalRecord): Promise<string | null> {
    const { code } = record.type;
    const { flags, lastReadCode } = this.controller.info;
    const card = this.last;
    if (code === EventType.EVENT_KEY_NUMBER) {
      const number = record.code ?? [];
      this.last = codeText((flags?.isWeigandMode ? number.slice(3) : number.slice(0, 3)).reverse());
      return this.last;
    }
    if (cardTypes.includes(code)) {
      // After the passage the card has nothing to do with the door any more.
      if (code === EventType.EVENT_ENTER_SUCCESS) this.last = null;
      return card ?? this.readCode(record);
    }
    this.last = null;
    if (code !== EventType.EVENT_KEY_NOT_FOUND) return null;
    return card ?? (lastReadCode ? codeText(lastReadCode) : null);
  }

  /** Looks the card up where the controller says that it keeps it. */
  private async readCode({ address, source }: JournalRecord): Promise<string | null> {
    const { info, props } = this.controller;
    const { isDoubleMode = false, isWeigandMode = false, hasTwoBanks = false } = info.flags ?? {};
    if (address < CARDS_BASE_ADDRESS) return null;
    const { header, line } = this.bus;
    const size = cardSize(isDoubleMode);
    const bank = hasTwoBanks ? source : 0;
    const read = await readMemory(props.idOnBus, header, SETTINGS_BLOCK, bank, address, size, line);
    // Over the next connection the card can still be found out.
    if (!isOk(read) && line.connState !== "CONNECTED") throw read;
    const cell = isOk(read) ? answerOf(read.data) : new Uint8Array();
    if (cell.length < size || isEmptyCardCell(cell)) return null;
    return codeText(isWeigandMode && !isDoubleMode ? cell.subarray(3, 6) : cell.slice(0, 3).reverse());
  }
}

/** Codes have six bytes, of which controllers write the low three into their journals. */
function codeText(bytes: Iterable<number>): string {
  return toHexString(bytes).toUpperCase().padStart(12, "0");
}

function prepare(controller: Controller, record: DatedRecord, code: string | null): PreparedEvent {
  const { id, inverseDirection, utcTimeZone } = controller.props;
  const { type, flags, addrInBank, source, epochTime } = record;
  return {
    cntrlId: id,
    code,
    isWeigandMode: controller.info.flags?.isWeigandMode ?? null,
    addrInBank,
    type,
    flags,
    time: epochTime,
    direction: inverseDirection ? EventSource.reverse(source) : source,
    utcTimeZoneInfo: { id: utcTimeZone.id, rowId: utcTimeZone.rowId },
  };
}

/** Answers with the access events. Those that can never be stored are left out: they would hold up all behind them. */
async function storeAccepted(
  controller: Controller,
  events: readonly PreparedEvent[],
  progress: JournalProgress,
): Promise<BasicResponse<PreparedEvent[]>> {
  const stored = await store(controller, events, progress);
  if (stored.status !== "ERROR_INVALID_DATA") return stored;
  const { props, services } = controller;
  const accepted: PreparedEvent[] = [];
  for (const event of events) {
    const refusal = await services.models.ControllerEvent.refusalOf(rowOf(event));
    if (refusal === undefined) accepted.push(event);
    else {
      const details = ` S/N: [${props.serial}] ADDR: [${event.addrInBank}] MESSAGE: [${refusal}]`;
      log.report("PREPARE_PUSH_EVENTS", "EVENT_UNPACK_ERROR", details);
    }
  }
  return store(controller, accepted, progress);
}

/** All at once: whenever the server ends, each event is stored and counts as read, or neither. */
function store(
  { props, services }: Controller,
  events: readonly PreparedEvent[],
  { from, to }: JournalProgress,
): Promise<BasicResponse<PreparedEvent[]>> {
  const { accessGate, models } = services;
  return attempt(() =>
    models.connection.transaction(async () => {
      unwrap(await models.ControllerEvent.pushBatch(events.map(rowOf)));
      unwrap(await models.Controller.setReadEventPointer(props.id, to, from));
      return ok("OK", await accessGate.keep(events.filter(({ type }) => isAccessEventType(type.code))));
    }),
  );
}

function rowOf({ cntrlId, type, utcTimeZoneInfo, ...event }: PreparedEvent): NewControllerEvent {
  const { code, addrInBank, flags, time, direction } = event;
  const { id, rowId } = utcTimeZoneInfo;
  return {
    code,
    addrInBank,
    flags,
    time,
    direction,
    type: type.name,
    type_num: type.code,
    controller_id: cntrlId,
    utcTimeZoneId: rowId,
    gmtOffsetId: id,
  };
}
