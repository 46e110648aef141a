import { attempt, failure, isOk, ok, unwrap } from "../../utils/response.ts";
import { insist } from "./banks.ts";
import { CardMemory, Clearing } from "./cardMemory.ts";
import { countUsedCells } from "./clearing.ts";
import { normalizeEventReadPointer } from "./eventRing.ts";
import { forgetRequest } from "./fullWriteRequest.ts";
import { countMissing } from "./journalImport.ts";
import { askPointers, ringSize } from "./journalNews.ts";
import { log } from "./log.ts";
import type { Run } from "./longRun.ts";
import { dropWhenAway, reportFailure } from "./maintenance.ts";
import { EVENT_WRITE_POINTER_ADDRESS, REGISTER_BLOCK, writeMemory } from "./memory.ts";
import { writeEventReadPointer } from "./registers.ts";
import { giveWayToRemovals } from "./removals.ts";
import { CORE } from "./syncLog.ts";
import type { Bus, Controller } from "./types.ts";

const SUB_MODULE = "CLEAR_MEMORY_KEEP_SETTINGS";

const MOST_READS = 3;

/**
 * Makes the run that clears cards and journal on an operator's request; the settings stay. Interrupted, it goes on where
 * it was.
 */
export function clearMemoryKeepSettings(controller: Controller): Run {
  const { props, services } = controller;
  const { Controller: doors, ControllerMemory, RequestedCardWrite } = services.models;
  let clearing: { cells: number; work: Clearing } | undefined;
  const order: Run = async (_, bus) => {
    const busy = controller.startBusy("CLEAR_MEMORY");
    const result = await attempt(async () => {
      const memory = new CardMemory(controller, bus);
      const { capacity } = memory.layout;
      if (!clearing) {
        // Events name their cards by the cells.
        await expectJournalHome(controller, bus);
        const cells = Math.min((await countUsedCells(controller, memory)) + 1, capacity);
        // Each of these exchanges can have waited for days.
        if (controller.maintenance !== order) throw failure("ERROR_NOT_READY", "Nobody expects it any more");
        let cleared = 0;
        const onProgress = (count: number) => {
          cleared += count;
          controller.updateBusy(controller.busy, cleared, cells);
        };
        clearing = { cells, work: new Clearing(cells, onProgress) };
        // Should the server end in the middle, a write of all cards follows: half of them would still open the door.
        unwrap(await doors.switchClearFlag(props.id, { clearMemory: true }));
        unwrap(await RequestedCardWrite.ask(props.id, CORE));
      }
      controller.updateBusy(busy, 0, clearing.cells);
      unwrap(await clearing.work.goOn(memory, () => giveWayToRemovals(controller)));
      const eventReadPointer = await restartJournal(controller, bus);
      Object.assign(controller.info, { identifiersQty: 0, identifiersQtyInMap: 0 });
      props.eventQty = 0;
      const deleted = await ControllerMemory.deleteByCntrlId(props.id);
      if (!isOk(deleted))
        log.journal(SUB_MODULE, "UNEXPTED_ERROR", ` CLEAR CONTROLLER MEMORY IN DB: ${deleted}`);
      unwrap(await doors.switchClearFlag(props.id, { clearMemory: false }));
      if (!controller.invokeIdentifiersFlag) await forgetRequest(controller);

      const done = { cardsCapacity: capacity, clearedCells: clearing.cells, eventReadPointer };
      const cells = `CARDS CELLS: [${done.clearedCells}/${done.cardsCapacity}]`;
      const details = ` S/N: [${props.serial}] ${cells} EVENT PTR: [${eventReadPointer}]`;
      log.report(SUB_MODULE, "CLEAR_CONTROLLER_OK", details);
      return ok(`Controller [${props.serial}] memory cleared, settings kept`, done);
    });
    controller.endBusy(busy);
    reportFailure(controller, "Clear controller memory", result);
    return result;
  };
  dropWhenAway(controller, order, () => clearing !== undefined);
  return order;
}

/** What the controller has written and our tables don't have yet would be lost. */
async function expectJournalHome(controller: Controller, bus: Bus): Promise<void> {
  if ((await countMissing(controller, bus)) > 0)
    throw failure("ERROR_NOT_READY", "The journal has to be read first");
}

/** Answers where the next read begins. */
async function restartJournal(controller: Controller, bus: Bus): Promise<number> {
  const { info, journal, props } = controller;
  const { header, line } = bus;
  await expectJournalHome(controller, bus);
  const place = [REGISTER_BLOCK, 0, EVENT_WRITE_POINTER_ADDRESS] as const;
  unwrap(await insist(controller, () => writeMemory(props.idOnBus, header, ...place, [0, 0, 0, 0], line)));

  // Some controllers acknowledge that and go on in their old ring, with old fires in it.
  let pointer = 0;
  for (let reads = 0; reads < MOST_READS; reads++) {
    const read = await askPointers(controller, bus);
    if (!isOk(read)) continue;
    pointer = read.data.writeEventPointer;
    break;
  }
  const resume = normalizeEventReadPointer(pointer, ringSize(controller)) ?? 0;
  const written = await writeEventReadPointer(props.idOnBus, header, resume, line);
  if (!isOk(written)) log.fault(SUB_MODULE, `[CLEAR MEMORY] write event read pointer: ${written.status}`);
  journal.saveEventReadPointer(resume);
  journal.toldPointer = isOk(written) ? resume : undefined;
  info.writeEventPointer = pointer;
  return resume;
}
