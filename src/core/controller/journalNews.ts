import { type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { cardLayoutOf } from "../cardLayout.ts";
import { nowText } from "../helpers.ts";
import { isRefusal } from "./banks.ts";
import {
  countRecords,
  EVENT_SIZE,
  type EventReadPlan,
  isSameEvent,
  normalizeEventReadPointer,
  partedAt,
  planEventReadSegments,
  planFullEventRing,
} from "./eventRing.ts";
import { forgetLostFire, lookAheadForFires, lookForFires, passOverFires } from "./fireEvents.ts";
import { knownEvent, preapareAndPushEvents } from "./journalEvents.ts";
import { controllerReadEvents, type ReadEvents } from "./journalReading.ts";
import { reportLoss } from "./journalStore.ts";
import { log } from "./log.ts";
import { type EventPointers, readPointer } from "./registers.ts";
import type { Bus, Controller } from "./types.ts";

const SUB_MODULE = "SYNC_EVENT_THREAD";

/** A read of so many records shows as a long operation. */
const LONG_EVENT_READ_CELLS = 600;

/** Records that are read within a turn, also on a full bus. */
const SHORT_EVENT_READ_CELLS = 240;

/** Records that one command reads. */
const NEWEST_CELLS = 12;

/** More records than a door writes from one visit to the next. */
const JUMP_CELLS = 40;

/** A false reply passes the checksum now and then. What it says of the pointer holds only if it is near, or said twice. */
export async function readPointers(controller: Controller, bus: Bus): ReturnType<typeof readPointer> {
  const first = await askPointers(controller, bus);
  const area = ringSize(controller);
  if (!isOk(first) || !isJump(startOf(controller, first.data), first.data.writeEventPointer, area))
    return first;
  const second = await askPointers(controller, bus);
  if (!isOk(second) || !isJump(first.data.writeEventPointer, second.data.writeEventPointer, area))
    return second;
  return failure("ERROR_NOT_READY", "The write pointer is uncertain");
}

/** What the controller says of its pointers, true or not. */
export function askPointers(
  { info, props }: Controller,
  { header, line }: Bus,
): ReturnType<typeof readPointer> {
  return readPointer(props.idOnBus, cardLayoutOf(info).isHighestFirst, header, line);
}

/** Reads what is new, and looks through it for fires. Answers whether that is all up to the write pointer. */
export async function readNewEvents(
  controller: Controller,
  bus: Bus,
  pointers: EventPointers,
): Promise<boolean> {
  const { journal } = controller;
  const area = ringSize(controller);
  const end = normalizeEventReadPointer(pointers.writeEventPointer, area) ?? 0;
  if (isBack(controller)) {
    journal.wasAway = false;
    journal.isLate = true;
    const lapped = await hasLapped(controller, bus);
    journal.wasAway ||= !isOk(lapped);
    if (!isOk(lapped)) return giveUp(controller, lapped);
    if (lapped.data && !journal.isLapped)
      reportLoss(controller, "The controller has written more than it keeps: older records are lost");
    journal.isLapped ||= lapped.data;
    // Then there is no past left in it.
    if (lapped.data) journal.pastEnd = undefined;
  }
  if (journal.isLapped && journal.pastEnd === undefined) forgetLostFire(controller);
  journal.next = startOf(controller, pointers);
  journal.isDoubtful ||= journal.isLapped || journal.pastEnd !== undefined || isJump(journal.next, end, area);
  const left = () => countRecords(planNews(controller, end));
  const hasNews = left() > 0;
  if (!hasNews) log.trace(SUB_MODULE, "CONTROLLER_EVENT_EMPTY");
  const busy = left() >= LONG_EVENT_READ_CELLS ? controller.startBusy("READ_EVENTS", left()) : null;
  try {
    while (left() > 0) {
      if (left() > SHORT_EVENT_READ_CELLS) await glanceAtNewest(controller, bus);
      const read = await controllerReadEvents(controller, bus, planNews(controller, end));
      if (!isOk(read)) return giveUp(controller, read);
      // The line was lost on the way: these may be records of different rounds.
      if (journal.wasAway) return false;
      take(controller, read.data);
      await prepareRead(controller, bus);
      controller.updateBusy(busy, (busy?.total ?? 0) - left());
    }
    // An earlier run may have left some. No fire waits for their cards.
    await prepareRead(controller, bus);
    if (hasNews) journal.mayOverlap = journal.isDoubtful;
    journal.isDoubtful = false;
    return true;
  } finally {
    controller.endBusy(busy);
  }
}

/** What is to be read up to a write pointer. */
export function planNews(controller: Controller, end: number): EventReadPlan {
  const { isLapped, next, pastEnd } = controller.journal;
  const area = ringSize(controller);
  const plan = isLapped ? planFullEventRing(end, area) : planEventReadSegments(next, end, area);
  return pastEnd === undefined ? plan : partedAt(plan, pastEnd);
}

function take(controller: Controller, read: ReadEvents): void {
  const { journal, props } = controller;
  const { eventList: records, lastReadAddress: to, emptyQty, skippedQty } = read;
  log.trace(SUB_MODULE, "SYNC_EVENT_THREAD_GET_EVENT", () => {
    const others = `${emptyQty ? ` EMPTY: [${emptyQty}]` : ""}${skippedQty ? ` SKIPPED: [${skippedQty}]` : ""}`;
    const about = `CONTROLLER S/N: [${props.serial}] TIME: [${nowText()}]`;
    return `${about} EVENTS: [${records.length}]${others}`;
  });
  if (journal.pastEnd === undefined) lookForFires(controller, records);
  else passOverFires(controller, records, to === journal.pastEnd);
  if (to === journal.pastEnd) journal.pastEnd = undefined;
  const last = records.at(-1);
  journal.last = last && knownEvent(last, controller);
  journal.next = to;
  journal.isLapped = false;
  const isDoubtful = journal.isDoubtful || journal.mayOverlap;
  const { late } = controller.knownFires;
  journal.unprepared.push({ records, to, isDoubtful, pastEnd: journal.pastEnd, late });
}

function prepareRead(controller: Controller, bus: Bus): Promise<void> {
  const preparation = prepareInOrder(controller, bus);
  controller.journal.preparation = preparation.catch(() => {});
  return preparation;
}

/** What an earlier run has left comes first. */
async function prepareInOrder(controller: Controller, bus: Bus): Promise<void> {
  const { unprepared } = controller.journal;
  for (let [read] = unprepared; read; [read] = unprepared) {
    await preapareAndPushEvents(controller, bus, read);
    unprepared.shift();
  }
}

/** On a full bus a long journal takes minutes. Until it is read its newest records alone tell of a fire. */
async function glanceAtNewest(controller: Controller, bus: Bus): Promise<void> {
  const pointers = await askPointers(controller, bus);
  if (!isOk(pointers)) return;
  const to = normalizeEventReadPointer(pointers.data.writeEventPointer, ringSize(controller)) ?? 0;
  const newest = { from: Math.max(to - NEWEST_CELLS * EVENT_SIZE, 0), to, isTail: false };
  const read = await controllerReadEvents(controller, bus, { segments: [newest], lastReadAddress: to });
  if (isOk(read)) lookAheadForFires(controller, read.data.eventList);
}

/** Whether it was off the bus, or may have been. Then it is visited as if it had news. */
export function isBack({ journal, status }: Controller): boolean {
  return journal.wasAway || status !== "ONLINE";
}

/** Whether the controller has gone round its ring without us: then another record stands where we have stopped. */
async function hasLapped(controller: Controller, bus: Bus): Promise<BasicResponse<boolean>> {
  const { last } = controller.journal;
  if (!last) return ok("Nothing is known of the journal", false);
  const cell = { from: last.addrInBank, to: last.addrInBank + EVENT_SIZE, isTail: false };
  const read = await controllerReadEvents(controller, bus, { segments: [cell], lastReadAddress: cell.to });
  if (!isOk(read)) return read as BasicResponse<never>;
  const [record] = read.data.eventList;
  const isOther = record !== undefined && !isSameEvent(last, knownEvent(record, controller));
  return ok("The last record is compared", isOther);
}

/** One whose record can't be read is there all the same, and is soon asked for it again. */
function giveUp(controller: Controller, result: BasicResponse): false {
  const details = ` STATUS: [${result.status}] SERIAL: [${controller.props.serial}]`;
  log.console(SUB_MODULE, "CONTROLLER_EVENT_READ_ERROR", details);
  if (!isRefusal(result)) controller.setRepairState("CONTROLLER_EVENT_READ_ERROR", result.message);
  return false;
}

/** Only a controller that was never read tells itself where to begin. */
function startOf(controller: Controller, { readEventPointer }: EventPointers): number {
  const { info, journal } = controller;
  const area = ringSize(controller);
  const known = journal.next ?? normalizeEventReadPointer(info.readEventPointer, area);
  return known ?? normalizeEventReadPointer(readEventPointer, area) ?? 0;
}

function isJump(from: number, to: number, area: number): boolean {
  return (to - from + area) % area > JUMP_CELLS * EVENT_SIZE;
}

export function ringSize({ info }: Controller): number {
  return (info.memorySizeBits ?? 0) * EVENT_SIZE;
}
