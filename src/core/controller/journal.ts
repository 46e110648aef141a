import { BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { CARDS_BASE_ADDRESS, cardLayoutOf } from "../cardLayout.ts";
import { nowText, timeDiff } from "../helpers.ts";
import { normalizeEventReadPointer } from "./eventRing.ts";
import { endLookingForFires } from "./fireEvents.ts";
import { isBack, readNewEvents, readPointers, ringSize } from "./journalNews.ts";
import { log } from "./log.ts";
import { type EventPointers, readLastIdentifierPointer, writeEventReadPointer } from "./registers.ts";
import type { Bus, Controller } from "./types.ts";

const SUB_MODULE = "SYNC_EVENT_THREAD";

/** In milliseconds. Where many people pass, the bus has enough to carry without counting cards and telling pointers. */
const UPKEEP_INTERVAL = 600_000;

/**
 * Brings home what the controller has written into its journal since the last time, and counts its cards. Where we
 * have got to is our own knowledge: the controller's pointer can be moved by others, or refuse to be moved.
 */
export async function syncEventsThread(controller: Controller, bus: Bus): Promise<BasicResponse> {
  const { info, journal } = controller;
  if (!info.flags) return failure("ERROR_NOT_READY", "Controller does't have flags info.");
  if (!controller.time) return failure("ERROR_NOT_READY", "Controller doesn't have info. Skip read events");
  const begin = Date.now();
  const visitedAt = performance.now();
  const pointers = await readPointers(controller, bus);
  if (!isOk(pointers)) return failure("ERROR_NOT_READY", pointers.message);
  checkReadPointer(controller, pointers.data);
  const { writeEventPointer } = pointers.data;
  const isNew = writeEventPointer !== controller.info.writeEventPointer;
  if (!isNew && !isBack(controller) && journal.unprepared.length === 0) {
    journal.complete(visitedAt);
    endLookingForFires(controller, begin);
    await tellReadPointer(controller, bus);
    return failure("ERROR_NOT_READY", "The controller has written no new events");
  }

  try {
    controller.info.lastReadCode = pointers.data.lastReadCode;
    if (await readNewEvents(controller, bus, pointers.data)) {
      // Until all is read, the next run goes on.
      controller.info.writeEventPointer = writeEventPointer;
      journal.complete(visitedAt);
      endLookingForFires(controller, begin);
    }
    const isCounted = !timeDiff(begin, journal.cardsCountedAt, UPKEEP_INTERVAL);
    return isCounted ? ok("Pull events successfully") : await countCards(controller, bus);
  } catch (error) {
    // It doesn't answer, and is left alone for a while.
    if (error instanceof BasicResponse) return error;
    const details = `CONTROLLER[${controller.props.serial}], ${error}`;
    log.fault(SUB_MODULE, details);
    controller.setErrorState("UNEXPTED_ERROR", details);
    return failure("UNEXPTED_ERROR", "Catch error", details);
  }
}

/** Others can move the controller's own pointer, and some controllers only say that they do. */
function checkReadPointer(controller: Controller, { readEventPointer }: EventPointers): void {
  const { journal, props } = controller;
  const { toldPointer: told } = journal;
  const own = normalizeEventReadPointer(readEventPointer, ringSize(controller));
  if (told === undefined || told === own) controller.lastEventPointerMismatch = null;
  else if (own !== controller.lastEventPointerMismatch) {
    controller.lastEventPointerMismatch = own;
    const details = ` S/N: [${props.serial}] CONTROLLER: [${own}] CONFIRMED: [${told}]`;
    log.report(SUB_MODULE, "EVENT_READ_POINTER_MISMATCH", details);
  }
}

/** Tells the controller how far our tables have its journal. */
async function tellReadPointer(controller: Controller, { header, line }: Bus): Promise<void> {
  const { info, journal, props } = controller;
  const pointer = normalizeEventReadPointer(info.readEventPointer, ringSize(controller));
  if (pointer === null || pointer === journal.toldPointer) return;
  if (!timeDiff(Date.now(), journal.toldAt, UPKEEP_INTERVAL)) return;
  journal.toldAt = Date.now();
  const written = await writeEventReadPointer(props.idOnBus, header, pointer, line);
  journal.toldPointer = isOk(written) ? pointer : undefined;
  if (!isOk(written)) log.fault(SUB_MODULE, written);
  log.trace(SUB_MODULE, "SYNC_EVENT_THREAD_COMMIT", () => {
    const results = `PTR: [${pointer}] CTRL: [${written.status}] DB: [OK]`;
    return `CONTROLLER S/N: [${props.serial}] TIME: [${nowText()}] ${results}`;
  });
}

async function countCards(controller: Controller, { header, line }: Bus): Promise<BasicResponse<number>> {
  const { info, journal, props } = controller;
  const pointer = await readLastIdentifierPointer(props.idOnBus, header, line);
  if (isOk(pointer)) {
    journal.cardsCountedAt = Date.now();
    const { capacity, cellSize } = cardLayoutOf(info);
    const cells = Math.trunc((pointer.data - CARDS_BASE_ADDRESS) / cellSize);
    // Of memory that was never written the pointer lies beyond its end.
    controller.info.identifiersQty = Math.min(Math.max(cells, 0), capacity);
  } else {
    controller.info.identifiersQty = null;
    const details = ` S/N: [${props.serial}] STATUS: [${pointer.status}]`;
    log.report(SUB_MODULE, "IDENTIFIER_LAST_POINTER_ERROR", details);
    controller.setRepairState("IDENTIFIER_LAST_POINTER_ERROR", pointer.message);
  }
  return pointer;
}
