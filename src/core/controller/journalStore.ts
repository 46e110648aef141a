import type { NewControllerEvent } from "../../models/controllerEvent.ts";
import { groupBy } from "../../utils/groupBy.ts";
import { RecurringFailures } from "../../utils/recurringFailures.ts";
import { attempt, type BasicResponse, failure, isOk, ok, unwrap } from "../../utils/response.ts";
import type { IncomingEvent } from "../accessGatewayClass.ts";
import { isPassage } from "../eventTypes.ts";
import type { ControllerEvent } from "../vantel_event_info.ts";
import { isSameEvent } from "./eventRing.ts";
import { lastWord } from "./knownFires.ts";
import { log } from "./log.ts";
import type { Controller } from "./types.ts";
import { withWholeNumbers } from "./wholeNumbers.ts";

const SUB_MODULE = "PREPARE_PUSH_EVENTS";

/** A database that is away is so for all controllers. */
const outages = new RecurringFailures();

/** A record of a controller's journal with its card and its time, ready to be stored. */
export interface PreparedEvent extends IncomingEvent {
  type: ControllerEvent["type"];
  addrInBank: number;
  flags: number;
  /** Where the controller keeps the card, in bytes from the first one. A card that it doesn't know has no place. */
  cardOffset: number | undefined;
}

/** Events that were read together. */
interface JournalPart {
  events: PreparedEvent[];
  /** Where the journal goes on behind them; none as long as nothing was read. */
  to: number | undefined;
  /** Some of them may be stored already. */
  isDoubtful: boolean;
  /** Where the past of a read-back ends that goes on behind them. */
  pastEnd: number | undefined;
}

/** Events that are stored together, unless more were read at once. */
const BATCH = 500;

/** Events that may wait, more than any controller keeps itself. */
const MOST_WAITING = 10_000;

/** The first pause before another attempt. Each is twice as long as the one before, up to the longest. */
const RETRY_MS = 1000;
const LONGEST_RETRY_MS = 16_000;

/**
 * Brings the events of one controller into our tables, and those about the door to the access gateway, in their order
 * and once each. The database can be away for hours: whoever reads the journal doesn't wait for it.
 */
export class JournalStore {
  /** What is under way. It never fails. */
  work: Promise<void> = Promise.resolve();
  /** The first part is under way. */
  private readonly waiting: JournalPart[] = [];
  /** Access events of the first part that the last attempt has got as far as to store. */
  private kept: IncomingEvent[] = [];
  private isStopped = false;
  private timer: NodeJS.Timeout | undefined;

  constructor(private readonly controller: Controller) {}

  get isBusy(): boolean {
    return this.waiting.length > 0;
  }

  add(part: JournalPart): void {
    const [first, ...others] = this.waiting;
    const last = others.at(-1);
    if (last && !last.isDoubtful && !part.isDoubtful && last.events.length < BATCH) {
      last.events.push(...part.events);
      last.to = part.to;
    } else this.waiting.push(part);
    this.shorten();
    if (!first) this.work = this.storeAll();
  }

  /** What waits is still in the controller, and our tables know where it begins. */
  stop(): void {
    this.isStopped = true;
    clearTimeout(this.timer);
    this.controller.services.accessGate.unstored.delete(this);
  }

  private async storeAll(): Promise<void> {
    const { props, services } = this.controller;
    const { unstored } = services.accessGate;
    let failures = 0;
    for (let [part] = this.waiting; part && !this.isStopped; [part] = this.waiting) {
      if (failures === 0) unstored.set(this, Date.now());
      const stored = await attempt(() => this.store(part));
      if (isOk(stored)) {
        this.waiting.shift();
        failures = 0;
        outages.end(SUB_MODULE);
      } else {
        if (failures === 0 && outages.isNews(SUB_MODULE, String(stored)))
          log.reportFault(SUB_MODULE, ` S/N: [${props.serial}] ${stored}`);
        await this.pause(Math.min(RETRY_MS * 2 ** failures++, LONGEST_RETRY_MS));
      }
    }
    unstored.delete(this);
  }

  private pause(time: number): Promise<void> {
    return new Promise((resolve) => {
      this.timer = setTimeout(resolve, time);
    });
  }

  private shorten(): void {
    const quantity = this.waiting.reduce((sum, { events }) => sum + events.length, 0);
    if (quantity <= MOST_WAITING) return;
    const lost = this.waiting.splice(1, 1).flatMap(({ events }) => events);
    reportLoss(this.controller, `${lost.length} records can't wait for the database any longer`);
  }

  private async store(part: JournalPart): Promise<BasicResponse> {
    const { accessGate } = this.controller.services;
    if (!accessGate.isReady) return failure("ERROR_NOT_READY", "The access gateway is not ready");
    const events = part.isDoubtful ? await this.unstored(part.events) : part.events;
    const stored = await this.storeAccepted(events, part);
    if (!isOk(stored) && !(await this.isStoredYet(part, stored))) return stored;

    this.controller.info.readEventPointer = part.to;
    for (const event of this.kept) accessGate.pushEvent(event);
    this.kept = [];
    return ok("Event processing done");
  }

  /**
   * Our tables can have the journal up to another place than we thought: the last attempt has gone through and only its
   * answer was lost, or another object for the same controller has read on in the meantime.
   */
  private async isStoredYet(part: JournalPart, { status }: BasicResponse): Promise<boolean> {
    if (status !== "ERROR_NOT_FOUND") return false;
    const { info, props, services } = this.controller;
    const row = unwrap(await services.models.Controller.getProps(props.id));
    info.readEventPointer = row.readEventPointer ?? undefined;
    part.isDoubtful = true;
    const ids = this.kept.flatMap(({ waitingId = [] }) => waitingId);
    return ids.length > 0 && (await services.models.WaitingAccessEvent.table.count({ id: ids })) > 0;
  }

  private async unstored(events: PreparedEvent[]): Promise<PreparedEvent[]> {
    const { props, services } = this.controller;
    const cells = events.map(({ addrInBank }) => addrInBank);
    const { ControllerEvent } = services.models;
    const end = Number.MAX_SAFE_INTEGER;
    const stored = unwrap(await ControllerEvent.findImportCandidates(props.id, cells, 0, end));
    const byCell = groupBy(stored, ({ addrInBank }) => addrInBank);
    return events.filter(
      (event) =>
        !byCell
          .get(event.addrInBank)
          ?.some((known) => isSameEvent(known, { ...event, type_num: event.type.code })),
    );
  }

  /** Events that can never be stored are left out: they would hold up all behind them. */
  private async storeAccepted(events: readonly PreparedEvent[], part: JournalPart): Promise<BasicResponse> {
    const stored = await this.storeAtOnce(events, part);
    if (stored.status !== "ERROR_INVALID_DATA") return stored;
    const { props, services } = this.controller;
    const accepted: PreparedEvent[] = [];
    for (const event of events) {
      const refusal = await services.models.ControllerEvent.refusalOf(rowOf(event));
      if (refusal === undefined) accepted.push(event);
      else {
        const details = ` S/N: [${props.serial}] ADDR: [${event.addrInBank}] MESSAGE: [${refusal}]`;
        log.report(SUB_MODULE, "EVENT_UNPACK_ERROR", details);
      }
    }
    return this.storeAtOnce(accepted, part);
  }

  /** Whenever the server ends, each event is stored and counts as read, or neither. */
  private async storeAtOnce(
    events: readonly PreparedEvent[],
    { isDoubtful, pastEnd, to }: JournalPart,
  ): Promise<BasicResponse> {
    const { info, knownFires, props, services, toldReason } = this.controller;
    const { accessGate, models } = services;
    const word = knownFires.areHeard ? lastWord(toldReason, pastEnd) : undefined;
    const stored = await attempt(() =>
      models.connection.transaction(async () => {
        unwrap(await models.ControllerEvent.pushBatch(events.map(rowOf)));
        if (to !== undefined)
          unwrap(await models.Controller.setReadEventPointer(props.id, to, info.readEventPointer ?? null));
        if (word !== knownFires.stored) await models.FireReport.replace(props.id, toldReason, pastEnd);
        const aboutDoor = events.filter(({ type }) => isPassage(type.code));
        const news = isDoubtful ? await accessGate.unrecorded(aboutDoor) : aboutDoor;
        this.kept = await accessGate.keep(await withWholeNumbers(this.controller, news));
        return ok("Event processing done");
      }),
    );
    if (!isOk(stored)) return stored;
    knownFires.stored = word;
    props.eventQty += events.length;
    return stored;
  }
}

export function reportLoss({ props }: Controller, reason: string): void {
  const details = ` S/N: [${props.serial}] MESSAGE: [${reason}]`;
  log.report("SYNC_EVENT_THREAD", "CONTROLLER_PULL_EVENT_ERROR", details);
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
