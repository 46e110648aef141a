import { isOutage } from "../models/database/outage.ts";
import type { Models } from "../models/registry.ts";
import { attempt, type BasicResponse, failure, isOk, ok, unwrap } from "../utils/response.ts";
import { checkInHolder, findCard } from "./accessGateway/checkIn.ts";
import { CodelessEvents } from "./accessGateway/codeless.ts";
import { AGWEventGeneratorClass } from "./accessGateway/eventGenerator.ts";
import { instantOf } from "./accessGateway/instant.ts";
import { log } from "./accessGateway/log.ts";
import { unrecorded } from "./accessGateway/recorded.ts";
import type { AccessEvent, IncomingEvent, LastAccess, Presented } from "./accessGateway/types.ts";
import { AccessWorkflow } from "./accessGateway/workflow.ts";
import { isCardless, needsHolder } from "./eventTypes.ts";
import { nowText, timeDiff } from "./helpers.ts";
import type { MessageKey } from "./systemLogMessage.ts";
import { EventSource, EventType } from "./vantel_event_info.ts";

export { AGWEventGeneratorClass } from "./accessGateway/eventGenerator.ts";
export type { AccessEvent, FireAlarm, IncomingEvent, LastAccess } from "./accessGateway/types.ts";

const QUEUE_TICK_MS = 250;
const INIT_RETRY_MS = 5000;
const LATE_MS = 5000;

/** An event that has failed so often while the database works fails for its own sake. */
const MOST_ATTEMPTS = 3;

/** A database that takes nothing is tried again after so many ticks. */
const REST_TICKS = 20;

const WITH_EMPLOYEE = "EVENT_ENVOKED_EMPLOYEE_HANDLER";
const WITHOUT_EMPLOYEE = "EVENT_ENVOKED_WITHOUT_EMPLOYEE_HANDLER";

/**
 * Through it every access event of the controllers becomes records of the access journal. It decides nothing: the
 * controller has let people in or not, and here they get their names. One event is handled after the other, since
 * some are understood only by the record before them.
 */
export class AccessGateWayClass {
  readonly eventTransmiter = new AGWEventGeneratorClass();
  /** Where everybody was let in last, by the ids of the employees. */
  readonly userMap = new Map<number, LastAccess>();
  /** Until it is true, the controllers keep their journals to themselves. */
  isReady = false;
  /** Since when records of the doors have been on their way into the tables, by who brings them. */
  readonly unstored = new Map<object, number>();
  /** The fires for which controllers have raised the alarm. After a load of the database they read their journals again. */
  readonly heardFires = new Set<string>();

  /** The events that are to be handled, by the ids under which they wait in the table, as far as they do. */
  private readonly eventQueue = new Map<unknown, IncomingEvent>();
  private handlerMutex = false;
  /** The work that `stop` waits for. */
  private underWay: Promise<unknown> = Promise.resolve();
  private isStopped = false;
  /** How often the next event has failed. */
  private failedAttempts = 0;
  private ticksToRest = 0;
  private lastWaitingId = 0;
  private timer: NodeJS.Timeout | undefined;
  /** What the last record of each controller tells, as far as we have written one. */
  private readonly lastTypes = new Map<number, number>();
  private readonly codeless = new CodelessEvents();
  private readonly workflow: AccessWorkflow;

  constructor(private readonly models: Models) {
    this.workflow = new AccessWorkflow(models, this.eventTransmiter);
  }

  /**
   * Reads where everybody is and which events still wait, and tries again until that has worked. After `stop` it begins anew
   * from the tables.
   */
  init(): Promise<BasicResponse> {
    this.isStopped = false;
    const begun = this.begin();
    this.underWay = begun;
    return begun;
  }

  /** Answers when the event in hand is finished. No other one is begun. */
  async stop(): Promise<void> {
    this.isStopped = true;
    this.isReady = false;
    clearTimeout(this.timer);
    await this.underWay;
  }

  /**
   * Stores events that are about to be pushed, so that the end of the server can't lose them. Together with whatever
   * tells that they were read, it belongs into one transaction.
   */
  async keep<Event extends IncomingEvent>(events: readonly Event[]): Promise<Event[]> {
    const waiting = events.map((event) => ({ ...event, waitingId: ++this.lastWaitingId }));
    const rows = waiting.map(({ waitingId, ...event }) => ({ id: waitingId, event }));
    await this.models.WaitingAccessEvent.table.insertAll(rows);
    return waiting;
  }

  /** Those events of one controller that the access journal doesn't have from an earlier reading. */
  unrecorded<Event extends IncomingEvent>(events: readonly Event[]): Promise<Event[]> {
    return unrecorded(this.models, events);
  }

  /** Whether people pass whom nobody learns of yet, since the tables take no records. */
  get isLate(): boolean {
    return [...this.unstored.values()].some((since) => timeDiff(Date.now(), since, LATE_MS));
  }

  pushEvent(event: IncomingEvent): BasicResponse<IncomingEvent> {
    log.trace("PUSH_EVENT", "PUSH_EVENT_INFO", () => description(event));
    // An event that is stored already may come while the others are being read.
    if (!this.isReady && event.waitingId === undefined) {
      log.console("PUSH_EVENT", "PUSH_EVENT_INFO_ERROR");
      return failure("ERROR_NOT_READY", "Access gateway not ready.", event);
    }
    this.enqueue({ ...event });
    log.trace("PUSH_EVENT", "PUSH_EVENT_INFO_OK");
    return ok("Push done successfully.", event);
  }

  private async begin(): Promise<BasicResponse> {
    this.userMap.clear();
    this.lastTypes.clear();
    this.eventQueue.clear();
    this.unstored.delete(this);
    const loaded = await attempt(async () => {
      const done = await this.loadLastAccesses();
      if (isOk(done)) await this.loadWaiting();
      return done;
    });
    if (this.isStopped) return loaded;
    if (isOk(loaded)) {
      log.console("INIT", "ACCESS_GATE_WAY_INIT_OK");
      this.isReady = true;
      this.timer = setInterval(() => this.queueHandler(), QUEUE_TICK_MS);
    } else this.timer = setTimeout(() => void this.init(), INIT_RETRY_MS);
    return loaded;
  }

  private async loadLastAccesses(): Promise<BasicResponse> {
    const done = ok("Init last event to queue done. Set ready flag.");
    const { AccessGateWayEvent, Employee, PassPoint } = this.models;
    const employees = await Employee.readShortData();
    if (employees.status === "ERROR_NOT_FOUND") {
      log.console("INIT", "EMPLOYEES_GET_ERROR_NOT_FOUND", "", "INFO");
      return done;
    }
    if (!isOk(employees)) {
      log.console("INIT", "EMPLOYEES_GET_ERROR", ` STATUS:  [${employees.status}]`);
      return failure("UNEXPTED_ERROR", employees.message);
    }
    const records = await AccessGateWayEvent.getLastEventByWorker(employees.data.map(({ id }) => id));
    if (!isOk(records)) {
      log.console("INIT", "EMPLOYEE_LAST_EVENT_ERROR", ` STATUS:  [${records.status}]`);
      return done;
    }
    const points = new Map(unwrap(await PassPoint.readAll()).map((point) => [point.id, point]));
    for (const record of records.data) {
      const point = points.get(record.passPointId ?? 0);
      const exitZone =
        point?.outsideEntitysId === null && record.direction === EventSource.EVENT_SOURCE_OUTSIDE;
      if (record.employeeId !== null) this.userMap.set(record.employeeId, { ...record, exitZone });
    }
    return done;
  }

  private async loadWaiting(): Promise<void> {
    const rows = await this.models.WaitingAccessEvent.table.findAll();
    const pushed = [...this.eventQueue.values()];
    this.eventQueue.clear();
    for (const { id, event } of rows) this.enqueue({ ...(event as IncomingEvent), waitingId: id });
    for (const event of pushed) this.enqueue(event);
    this.lastWaitingId = Math.max(this.lastWaitingId, ...rows.slice(-1).map(({ id }) => id));
  }

  private enqueue(event: IncomingEvent): void {
    this.eventQueue.set(event.waitingId ?? event, event);
  }

  private queueHandler(): void {
    if (this.ticksToRest > 0) {
      this.ticksToRest--;
      return;
    }
    if (this.handlerMutex || this.eventQueue.size === 0) return;
    this.handlerMutex = true;
    this.underWay = this.handleQueue();
  }

  private async handleQueue(): Promise<void> {
    progress("QUEUE_HANDLER_START");
    try {
      // What comes in meanwhile is reached too.
      for (const [key, event] of this.eventQueue) {
        if (this.isStopped) return;
        if (!this.unstored.has(this)) this.unstored.set(this, Date.now());
        const handled = await attempt(() => this.handle(event));
        // The next tick tries again.
        if (!isOk(handled) && !(await this.isHopeless(event, handled))) return;
        this.eventQueue.delete(key);
        this.unstored.delete(this);
        this.failedAttempts = 0;
        progress("QUEUE_HANDLER_END_EVENT");
      }
    } finally {
      this.handlerMutex = false;
    }
  }

  /** Whether a failed event is given up. It must not hold up those behind it, unless the database takes none of them. */
  private async isHopeless({ waitingId }: IncomingEvent, failed: BasicResponse): Promise<boolean> {
    log.fault("QUEUE_HANDLER", failed.message);
    if (isOutage(failed)) {
      this.ticksToRest = REST_TICKS;
      return false;
    }
    const isOfDatabase = failed.status === "ERROR" || failed.status === "UNEXPTED_ERROR";
    if (isOfDatabase && ++this.failedAttempts < MOST_ATTEMPTS) return false;
    this.failedAttempts = 0;
    return isOk(await attempt(() => this.forget(waitingId)));
  }

  private async forget(waitingId?: number): Promise<BasicResponse> {
    await this.workflow.forget(waitingId);
    return ok("Nothing to record");
  }

  private async handle(event: IncomingEvent): Promise<BasicResponse> {
    const { code } = event.type;
    if (code === EventType.EVENT_ENTER_SUCCESS && (await this.isOpenedWithoutCard(event.cntrlId)))
      return this.eventEnvokedWithotWorkerHandler({ ...event, code: null });
    if (needsHolder(code)) return this.eventEnvokedWithWorkerHandler(event);
    return this.eventEnvokedWithotWorkerHandler(event);
  }

  private async isOpenedWithoutCard(controllerId: number): Promise<boolean> {
    const known = this.lastTypes.get(controllerId);
    if (known !== undefined) return isCardless(known);
    const last = await this.models.AccessGateWayEvent.getLastEventByController(controllerId);
    return isOk(last) && isCardless(last.data.type);
  }

  private async eventEnvokedWithWorkerHandler(event: IncomingEvent): Promise<BasicResponse> {
    progress("QUEUE_HANDLER_WITH_WORKER");
    const { code, cntrlId, type, waitingId } = event;
    if (code === null) {
      this.codeless.add(cntrlId);
      return this.forget(waitingId);
    }
    const { refusal, ...presented } = await checkInHolder(this.models, { ...event, code });
    if (refusal) reportRefusal(event, presented, refusal);
    const isUnlocked = type.code === EventType.EVENT_KEY_FOUND_DOOR_UNLOCKED;
    if (refusal && !isUnlocked) return this.forget(waitingId);

    const { emploeeProps } = presented;
    const hasGoneOn = emploeeProps !== null && this.hasGoneOn(emploeeProps.id, event);
    const written = await this.record(event, { ...presented, hasGoneOn });
    if (!isOk(written)) {
      log.console(WITH_EMPLOYEE, "MAKE_ACCESS_EVENT_ERROR", ` STATUS: [${written.status}] `);
    } else if (emploeeProps && isUnlocked && !hasGoneOn) {
      for (const record of written.data) this.remember(emploeeProps.id, record, code);
    }
    return written;
  }

  private async eventEnvokedWithotWorkerHandler(event: IncomingEvent): Promise<BasicResponse> {
    progress("QUEUE_HANDLER_WITHOUT_WORKER");
    const presented = await findCard(this.models, event, description(event));
    const written = await this.record(event, presented);
    if (isOk(written)) log.console(WITHOUT_EMPLOYEE, "PUSH_ACCESS_EVENT_OK", description(event));
    else {
      const details = ` ID: [${event.cntrlId}] MESSAGE: [${written.message}] `;
      log.console(WITHOUT_EMPLOYEE, "PUSH_ACCESS_EVENT_ERROR", details);
    }
    return written;
  }

  private async record(event: IncomingEvent, presented: Presented): Promise<BasicResponse<LastAccess[]>> {
    const written = await this.workflow.makeAccessEventFlow(accessEvent(event, presented), event.waitingId);
    if (isOk(written) && written.data.length > 0) this.lastTypes.set(event.cntrlId, event.type.code);
    return written;
  }

  /** Whether somebody was seen elsewhere since. What seems to lie ahead is from before the clocks were set back. */
  private hasGoneOn(employeeId: number, event: IncomingEvent): boolean {
    const last = this.userMap.get(employeeId);
    // Older versions kept no instants.
    const lastSeenAt = last?.instant ?? Number(last?.createdAt ?? 0);
    return lastSeenAt > instantOf(event) && lastSeenAt <= Date.now();
  }

  private remember(employeeId: number, record: LastAccess, code: string): void {
    this.userMap.set(employeeId, record);
    const place = `CONTROLLER ID: [${record.cntrlId}] DIRECTION: [${record.direction}]`;
    const details = ` CODE: [${code}] EMPLOEE: [${employeeId}] ${place}`;
    log.console(WITH_EMPLOYEE, "ACCESS_INVOKE_INFO", details);
  }
}

function progress(key: MessageKey): void {
  log.trace("QUEUE_HANDLER", key, () => ` TIME: [${nowText()}]`);
}

function accessEvent(event: IncomingEvent, presented: Presented): AccessEvent {
  const { cntrlId, code, direction, time, type, utcTimeZoneInfo } = event;
  const fields = { cntrlId, code, direction, time, type: type.code, utcTimeZoneId: utcTimeZoneInfo.rowId };
  return { ...fields, instant: instantOf(event), ...presented };
}

/** A journal that was read late can bring thousands of cards without a holder, so these go to the console alone. */
function reportRefusal(event: IncomingEvent, { identProps }: Presented, refusal: BasicResponse): void {
  const { code, cntrlId, direction } = event;
  const { status, message } = refusal;
  if (identProps && !identProps.employeeId) {
    const details = ` CODE: [${code}] CONTROLLER: [${cntrlId}] DIRECTION: [${direction}]`;
    log.console("CHECKIN_CODE", "IDENTIFIER_NO_EMPLOYEE_INFO", details);
    return;
  }
  const subject = ` CODE: [${code}] EMPLOYEE: [${identProps?.employeeId ?? "not set"}]`;
  const place = ` CONTROLLER [${cntrlId}] DIRECTION: [${direction}]`;
  const details = `${subject}${place} STATUS: [${status}] MESSAGE: [${message}]`;
  log.report("CHECKIN_CODE", "CHECK_EMPLOYEE_ERROR", details);
}

function description({ type, code, cntrlId, direction }: IncomingEvent): string {
  const name = type.name ?? "not type";
  return `  TYPE: [${name}] CODE: [${code}] CONTROLLER: [${cntrlId}] DIRECTION: [${direction}] `;
}
