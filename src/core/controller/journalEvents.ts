import { isOk } from "../../utils/response.ts";
import { CARDS_BASE_ADDRESS, type CardLayout, cardLayoutOf } from "../cardLayout.ts";
import { namesCard } from "../eventTypes.ts";
import { instantAt, toHexString } from "../helpers.ts";
import { type ControllerEvent, EventSource, EventType } from "../vantel_event_info.ts";
import { insist } from "./banks.ts";
import { isEmptyCardCell } from "./cardCells.ts";
import { answerOf } from "./command.ts";
import { EVENT_FUTURE_TOLERANCE_MS, fixFutureEventTime, type KnownEvent } from "./eventRing.ts";
import type { HeardFire } from "./fireEvents.ts";
import type { PreparedEvent } from "./journalStore.ts";
import { log } from "./log.ts";
import { readMemory, SETTINGS_BLOCK } from "./memory.ts";
import type { Bus, Controller } from "./types.ts";

/** A record of a controller's journal, and where it stands in the ring. */
export type JournalRecord = ControllerEvent & { addrInBank: number };

/** Records that were read together. */
export interface ReadRecords {
  records: readonly JournalRecord[];
  /** Where the journal goes on behind them. */
  to: number;
  /** Some of them may be stored already. */
  isDoubtful: boolean;
  /** Where the past of a read-back ends that goes on behind them. */
  pastEnd: number | undefined;
  /** A fire that nobody had been told of by then, in these records or before them. */
  late: HeardFire | undefined;
}

/** In milliseconds. Records and clocks count whole seconds. */
export const ROUNDING_MS = 2000;

type DatedRecord = JournalRecord & { epochTime: number };

/** Finds out the card and the time of each new record, and hands them on to be stored. */
export async function preapareAndPushEvents(
  controller: Controller,
  bus: Bus,
  { records, to, isDoubtful, pastEnd, late }: ReadRecords,
): Promise<void> {
  const { journal } = controller;
  const { dated, waiting, last } = dateRecords(controller, records);
  const cards = new PresentedCards(controller, bus);
  const events: PreparedEvent[] = [];
  let { misdatedUntil } = journal;
  for (const record of dated) {
    if (record.addrInBank === misdatedUntil) misdatedUntil = undefined;
    const event = prepare(controller, record, await cards.codeOf(record));
    events.push(misdatedUntil === undefined ? event : { ...event, isMisdated: true });
  }
  journal.misdatedUntil = misdatedUntil;
  controller.pendingKeyNumberEvent = waiting;
  controller.lastEventTime = last;
  controller.lastCardCodeInBatch = cards.last;
  const untold = late === controller.knownFires.late ? late : undefined;
  journal.store.add({ events, to: journal.resumeAt(to, untold), isDoubtful, pastEnd });
}

/** Records have no milliseconds: those within one second of the door's clock are put 100 ms apart to keep their order. */
export interface EventStamp {
  second: number;
  milliseconds: number;
}

function stampAfter(last: EventStamp | undefined, second: number): EventStamp {
  if (second !== last?.second) return { second, milliseconds: 100 };
  const { milliseconds } = last;
  // However many there are, none leaves its second: by that we know it again.
  return { second, milliseconds: Math.min(milliseconds + (milliseconds < 900 ? 100 : 1), 999) };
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
    const second = doorTimeOf(record);
    if (second === undefined) {
      if (waiting) dated.push({ ...waiting, epochTime: serverTime(controller, waiting, offset) });
      waiting = record;
      continue;
    }
    last = stampAfter(last, second);
    const epochTime = last.second + last.milliseconds;
    if (waiting) dated.push({ ...waiting, epochTime });
    dated.push({ ...record, epochTime });
    waiting = null;
  }
  return { dated, waiting, last };
}

/**
 * The second of a record on the door's clock. A card number has none. A record has no year, so that it is of the latest one
 * that it can be of: neither clock may decide, since each can still be in the month or the year before.
 */
export function doorTimeOf({ time }: Pick<JournalRecord, "time">): number | undefined {
  if (!time) return undefined;
  const { month, day, hours, minutes, seconds } = time;
  const latestYear = new Date(Date.now() + EVENT_FUTURE_TOLERANCE_MS).getUTCFullYear();
  return fixFutureEventTime(Date.UTC(latestYear, month, day, hours, minutes, seconds));
}

function serverTime({ props }: Controller, { type }: JournalRecord, offset: number | undefined): number {
  const details = `CONTROLLER S/N: [${props.serial}]  EVENT: [${type.name}]`;
  log.report("PREPARE_PUSH_EVENTS", "PREPARE_PUSH_EVENTS_NO_TIME", details);
  if (offset === undefined) log.report("PREPARE_PUSH_EVENTS", "PREPARE_PUSH_EVENTS_NOT_OFFSET");
  return Date.now() + (offset ?? 0);
}

/** As many people can stand at both sides of a door. */
const MOST_PRESENTED = 16;

/**
 * Finds out which card each event belongs to. The controller writes its number before the first event of each presentation;
 * later ones name its cell, and somebody else may have been at the other reader meanwhile.
 */
class PresentedCards {
  last: string | null;
  private isNumberFresh = false;

  constructor(
    private readonly controller: Controller,
    private readonly bus: Bus,
  ) {
    this.last = controller.lastCardCodeInBatch;
  }

  async codeOf(record: JournalRecord): Promise<string | null> {
    const { code } = record.type;
    const { lastReadCode } = this.controller.info;
    const card = this.last;
    const isOwnNumber = this.isNumberFresh;
    this.isNumberFresh = code === EventType.EVENT_KEY_NUMBER;
    if (code === EventType.EVENT_KEY_NUMBER) {
      this.last = cardNumber(record, this.controller);
      return this.last;
    }
    if (namesCard(code)) {
      // After the passage the card has nothing to do with the door any more.
      if (code === EventType.EVENT_ENTER_SUCCESS) this.last = null;
      if (record.address < CARDS_BASE_ADDRESS) return card;
      if (isOwnNumber && card) this.present(card, record);
      return this.controller.journal.presented.get(this.cellOf(record)) ?? this.readCode(record);
    }
    this.last = null;
    if (code !== EventType.EVENT_KEY_NOT_FOUND) return null;
    return card ?? (lastReadCode ? codeText(lastReadCode) : null);
  }

  private present(card: string, record: JournalRecord): void {
    const { presented } = this.controller.journal;
    const cell = this.cellOf(record);
    presented.delete(cell);
    presented.set(cell, card);
    const [oldest = cell] = presented.keys();
    if (presented.size > MOST_PRESENTED) presented.delete(oldest);
  }

  private cellOf(record: JournalRecord): string {
    return `${this.bankOf(record)}:${record.address}`;
  }

  private bankOf({ source }: JournalRecord): number {
    return this.controller.info.flags?.hasTwoBanks ? source : 0;
  }

  /** Looks the card up where the controller says that it keeps it. */
  private async readCode(record: JournalRecord): Promise<string | null> {
    const { info, props } = this.controller;
    const { header, line } = this.bus;
    const layout = cardLayoutOf(info);
    const { cellSize } = layout;
    const place = [SETTINGS_BLOCK, this.bankOf(record), record.address, cellSize] as const;
    // An event without its card would leave no passage.
    const read = await insist(this.controller, () => readMemory(props.idOnBus, header, ...place, line));
    const cell = isOk(read) ? answerOf(read.data) : new Uint8Array();
    if (cell.length < cellSize || isEmptyCardCell(cell)) return null;
    return codeInJournal(layout.read(cell).code, layout);
  }
}

/** What tells a record from a later one in its cell. */
export function knownEvent(record: JournalRecord, controller: Controller): KnownEvent {
  const { addrInBank, type } = record;
  const time = doorTimeOf(record);
  return { addrInBank, type_num: type.code, time, code: cardNumber(record, controller) };
}

function cardNumber({ code = [] }: JournalRecord, { info }: Controller): string {
  const layout = cardLayoutOf(info);
  return codeInJournal(layout.isHighestFirst ? code : code.toReversed(), layout);
}

/** The journal carries a part of each code. */
function codeInJournal(code: Uint8Array | number[], { journalBytes }: CardLayout): string {
  return codeText(code.slice(-journalBytes));
}

function codeText(bytes: Iterable<number>): string {
  return toHexString(bytes).toUpperCase().padStart(12, "0");
}

function prepare(controller: Controller, record: DatedRecord, code: string | null): PreparedEvent {
  const { id, inverseDirection, utcTimeZone } = controller.props;
  const { type, flags, addrInBank, address, source, epochTime } = record;
  const isOfKnownCard = namesCard(type.code) && address >= CARDS_BASE_ADDRESS;
  return {
    cntrlId: id,
    code,
    addrInBank,
    cardOffset: isOfKnownCard ? address - CARDS_BASE_ADDRESS : undefined,
    type,
    flags,
    time: epochTime,
    instant: instantOf(controller, epochTime),
    direction: inverseDirection ? EventSource.reverse(source) : source,
    utcTimeZoneInfo: { id: utcTimeZone.id, rowId: utcTimeZone.rowId, GMTOffset: utcTimeZone.GMTOffset },
  };
}

/**
 * When it happened, by the controller's clock as that was or as it is set now: in any case since the last visit that has read all
 * there was. If that is only just over, a clock that counts whole seconds tells less than when we hear of it.
 */
function instantOf({ journal, props }: Controller, doorTime: number): number {
  const now = Date.now();
  const unread = journal.isLate ? Number.POSITIVE_INFINITY : performance.now() - journal.completeAt;
  if (unread <= ROUNDING_MS) return now;
  const fits = (lead = Number.NaN) => {
    const age = now + lead - doorTime;
    return age >= -ROUNDING_MS && age <= unread + ROUNDING_MS;
  };
  return instantAt(doorTime, [journal.clockLead, props.utcTimeZone.GMTOffset].find(fits), now);
}
