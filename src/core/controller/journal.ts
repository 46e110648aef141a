import { type BasicResponse, failure, isOk, unwrap } from "../../utils/response.ts";
import { nowText } from "../helpers.ts";
import { cardSize } from "./cardCells.ts";
import { EVENT_SIZE, normalizeEventReadPointer, planEventReadSegments } from "./eventRing.ts";
import { preapareAndPushEvents } from "./journalEvents.ts";
import { controllerReadEvents, type ReadEvents } from "./journalReading.ts";
import { log } from "./log.ts";
import { CARD_SIZE, CARDS_BASE_ADDRESS } from "./memory.ts";
import {
  type EventPointers,
  readLastIdentifierPointer,
  readLastIndetifierCode,
  readPointer,
  writeEventReadPointer,
} from "./registers.ts";
import type { Bus, Controller } from "./types.ts";

const SUB_MODULE = "SYNC_EVENT_THREAD";

/** A read of so many records shows as a long operation. */
const LONG_EVENT_READ_CELLS = 600;

/**
 * Brings home what the controller has written into its journal since the last time, and counts its cards. Where we
 * have got to is our own knowledge: the controller's pointer can be moved by others, or refuse to be moved.
 */
export async function syncEventsThread(controller: Controller, bus: Bus): Promise<BasicResponse> {
  const { props, services } = controller;
  const { flags } = controller.info;
  if (!flags) return failure("ERROR_NOT_READY", "Controller does't have flags info.");
  if (!controller.time || !services.accessGate.isReady)
    return failure("ERROR_NOT_READY", "Controller doesn't have info. Skip read events");
  const { header, line } = bus;
  const pointers = await readPointer(props.idOnBus, header, line);
  if (!isOk(pointers)) return failure("ERROR_NOT_READY", pointers.message);
  const { writeEventPointer } = pointers.data;
  if (writeEventPointer === controller.info.writeEventPointer)
    return failure("ERROR_NOT_READY", "The controller has written no new events");

  try {
    const last = await readLastIndetifierCode(props.idOnBus, flags.isWeigandMode, header, line);
    if (isOk(last)) controller.info.lastReadCode = last.data;
    else log.fault(SUB_MODULE, last);
    const isComplete = await readNewEvents(controller, bus, pointers.data);
    const counted = await countCards(controller, bus);
    // Until all is read, the next run goes on.
    if (isComplete) controller.info.writeEventPointer = writeEventPointer;
    return counted;
  } catch (error) {
    const details = `CONTROLLER[${props.serial}], ${error}`;
    log.fault(SUB_MODULE, details);
    controller.setErrorState("UNEXPTED_ERROR", details);
    return failure("UNEXPTED_ERROR", "Catch error", details);
  }
}

/** Answers whether everything up to the controller's write pointer is stored. What is stored stays so, whatever fails. */
async function readNewEvents(controller: Controller, bus: Bus, pointers: EventPointers): Promise<boolean> {
  const area = (controller.info.memorySizeBits ?? 0) * EVENT_SIZE;
  const end = normalizeEventReadPointer(pointers.writeEventPointer, area) ?? 0;
  // Not from memory: what was read over a line that is lost by now may have been stored since.
  const row = unwrap(await controller.services.models.Controller.getProps(controller.props.id));
  let from = row.readEventPointer;
  let start = startOf(controller, from, pointers, area);
  const left = () => ((end - start + area) % area) / EVENT_SIZE;
  if (left() === 0) log.trace(SUB_MODULE, "CONTROLLER_EVENT_EMPTY");
  const busy = left() >= LONG_EVENT_READ_CELLS ? controller.startBusy("READ_EVENTS", left()) : null;
  try {
    while (left() > 0) {
      const read = await controllerReadEvents(controller, bus, planEventReadSegments(start, end, area));
      if (!isOk(read)) {
        const details = ` STATUS: [${read.status}] SERIAL: [${controller.props.serial}]`;
        log.console(SUB_MODULE, "CONTROLLER_EVENT_READ_ERROR", details);
        controller.setRepairState("CONTROLLER_EVENT_READ_ERROR", read.message);
        return false;
      }
      from = await storeAndCommit(controller, bus, read.data, from);
      start = read.data.lastReadAddress;
      controller.updateBusy(busy, (busy?.total ?? 0) - left());
    }
    return true;
  } finally {
    controller.endBusy(busy);
  }
}

/** Only a controller that was never read tells itself where to begin. */
function startOf(
  controller: Controller,
  stored: number | null,
  { readEventPointer }: EventPointers,
  area: number,
): number {
  const own = normalizeEventReadPointer(readEventPointer, area);
  let confirmed = normalizeEventReadPointer(stored, area);
  // A record that waits in our memory isn't read twice.
  if (confirmed !== null && confirmed === controller.pendingKeyNumberEvent?.addrInBank)
    confirmed = (confirmed + EVENT_SIZE) % area;
  else controller.pendingKeyNumberEvent = null;
  if (confirmed === null || confirmed === own) controller.lastEventPointerMismatch = null;
  else if (own !== controller.lastEventPointerMismatch) {
    controller.lastEventPointerMismatch = own;
    const details = `S/N: [${controller.props.serial}] CONTROLLER: [${own}] CONFIRMED: [${confirmed}]`;
    log.report(SUB_MODULE, "EVENT_READ_POINTER_MISMATCH", details);
  }
  return confirmed ?? own ?? 0;
}

/** Answers where the reading stands in our tables now. */
async function storeAndCommit(
  controller: Controller,
  bus: Bus,
  { eventList, lastReadAddress, emptyQty, skippedQty }: ReadEvents,
  from: number | null,
): Promise<number> {
  const { props } = controller;
  const about = () => `CONTROLLER S/N: [${props.serial}] TIME: [${nowText()}]`;
  log.trace(SUB_MODULE, "SYNC_EVENT_THREAD_GET_EVENT", () => {
    const others = `${emptyQty ? ` EMPTY: [${emptyQty}]` : ""}${skippedQty ? ` SKIPPED: [${skippedQty}]` : ""}`;
    return `${about()} EVENTS: [${eventList.length}]${others}`;
  });
  const stored = unwrap(
    await preapareAndPushEvents(controller, bus, eventList, { from, to: lastReadAddress }),
  );
  controller.info.readEventPointer = lastReadAddress;
  props.eventQty += eventList.length;

  const written = await writeEventReadPointer(props.idOnBus, bus.header, lastReadAddress, bus.line);
  if (!isOk(written)) log.fault(SUB_MODULE, written);
  const results = `PTR: [${lastReadAddress}] CTRL: [${written.status}] DB: [OK]`;
  log.trace(SUB_MODULE, "SYNC_EVENT_THREAD_COMMIT", () => `${about()} ${results}`);
  return stored;
}

async function countCards(controller: Controller, { header, line }: Bus): Promise<BasicResponse<number>> {
  const { info, props } = controller;
  const pointer = await readLastIdentifierPointer(props.idOnBus, header, line);
  if (isOk(pointer)) {
    // Of memory that was never written the pointer lies beyond its end.
    const end = Math.min(pointer.data, (info.memorySizeBits ?? 0) * CARD_SIZE);
    const cells = Math.trunc((end - CARDS_BASE_ADDRESS) / cardSize(info.flags?.isDoubleMode === true));
    controller.info.identifiersQty = Math.max(cells, 0);
  } else {
    controller.info.identifiersQty = null;
    const details = ` S/N: [${props.serial}] STATUS: [${pointer.status}]`;
    log.report(SUB_MODULE, "IDENTIFIER_LAST_POINTER_ERROR", details);
    controller.setRepairState("IDENTIFIER_LAST_POINTER_ERROR", pointer.message);
  }
  return pointer;
}
