import { attempt, type BasicResponse, isOk, ok, unwrap } from "../../utils/response.ts";
import { Banks } from "./banks.ts";
import { CardMemory, Clearing } from "./cardMemory.ts";
import { invokeSyncIdentifiers } from "./fullWriteRequest.ts";
import { log } from "./log.ts";
import { TIMEZONE_COUNT, TIMEZONE_SIZE, TIMEZONES_BASE_ADDRESS } from "./memory.ts";
import { giveWayToRemovals } from "./removals.ts";
import { CORE } from "./syncLog.ts";
import { fillTimePeriodToBuffer } from "./timeZones.ts";
import type { Bus, Controller } from "./types.ts";

const SUB_MODULE = "INVOKE_CLEAR_ALL_RESOURCES";

/** All week, all day. */
const ALWAYS = fillTimePeriodToBuffer({ active: true, days: 127, from: "00:00", to: "23:59" });

/** Whether a controller that was added still has the cards and hours of its past. */
export class ClearFlagsClass {
  private invokeFlag: boolean;

  constructor(stored?: { clearMemory: boolean }) {
    this.invokeFlag = stored?.clearMemory === true;
  }

  isHaveToReset(): boolean {
    return this.invokeFlag;
  }

  resetAll(): void {
    this.invokeFlag = false;
  }
}

/** Clears all cards and hours of a controller that was added, before anything is written into it. */
export async function clearAllResourceThread(controller: Controller, bus: Bus): Promise<BasicResponse> {
  const { clearFlags, info, props, services } = controller;
  const busy = controller.startBusy("CLEAR_MEMORY");
  const result = await attempt(async () => {
    const { entityId } = unwrap(await services.models.Controller.getProps(props.id));
    if (entityId === null) {
      const memory = new CardMemory(controller, bus);
      const cells = await countUsedCells(controller, memory);
      controller.updateBusy(busy, 0, cells);
      unwrap(await new Clearing(cells).goOn(memory, () => giveWayToRemovals(controller)));
      const banks = new Banks(controller, bus);
      for (let slot = 0; slot < TIMEZONE_COUNT; slot++)
        unwrap(await banks.write(TIMEZONES_BASE_ADDRESS + slot * TIMEZONE_SIZE, ALWAYS));
      unwrap(await services.models.ControllerMemory.deleteByCntrlId(props.id));
      Object.assign(info, { identifiersQty: 0, identifiersQtyInMap: 0 });
      const switched = await services.models.Controller.switchClearFlag(props.id, { clearMemory: false });
      if (!isOk(switched)) log.console(SUB_MODULE, "CLEAR_SWITCH_FLAG_ERROR", ` ${switched}`);
    } else {
      // People go in and out there. A write of all cards clears the memory, too, and has the new ones ready.
      invokeSyncIdentifiers(controller, undefined, CORE);
    }
    clearFlags.resetAll();
    return ok(`Controller:[${props.serial}] Clear All Resource Thread`);
  });
  controller.endBusy(busy);
  return result;
}

/** How many cells may hold a card, by the controller or by our tables. */
export async function countUsedCells({ props, services }: Controller, memory: CardMemory): Promise<number> {
  const occupied = unwrap(await services.models.ControllerMemory.findOccupied(props.id));
  const end = occupied.reduce((latest, [, last]) => Math.max(latest, last + 1), 0);
  const { capacity, cellSize } = memory.layout;
  return Math.min(Math.max(await memory.countCells(), Math.ceil(end / cellSize)), capacity);
}
