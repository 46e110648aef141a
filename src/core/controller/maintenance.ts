import { type BasicResponse, isOk, ok } from "../../utils/response.ts";
import { timeDiff } from "../helpers.ts";
import { log } from "./log.ts";
import type { Run } from "./longRun.ts";
import type { Bus, Controller } from "./types.ts";

const PATIENCE_MS = 60_000;

/** Carries out what an operator has asked for, who can ask again for what has failed. The work tells itself how it ended. */
export async function maintain(controller: Controller, bus: Bus): Promise<BasicResponse> {
  const { maintenance } = controller;
  const result = await maintenance?.(controller, bus);
  if (result?.status === "ERROR_NOT_READY") return result;
  if (controller.maintenance === maintenance) controller.maintenance = undefined;
  return ok("Nothing is left to be done");
}

/**
 * Drops an order of the moment when the controller has been away for a minute before it has begun: nobody expects it any
 * more when the line is back, be it days later.
 */
export function dropWhenAway(controller: Controller, order: Run, hasBegun: () => boolean): void {
  let lastSeen = Date.now();
  const timer = setInterval(() => {
    if (controller.status === "ONLINE") lastSeen = Date.now();
    const isWaiting = controller.maintenance === order && !hasBegun();
    if (isWaiting && !timeDiff(Date.now(), lastSeen, PATIENCE_MS)) return;
    clearInterval(timer);
    controller.timers.delete(timer);
    if (!isWaiting) return;
    controller.maintenance = undefined;
    log.journal("MAINTENANCE", "CLEAR_CONTROLLER_WARN_AWAY", ` S/N: [${controller.props.serial}]`);
  }, 1000);
  controller.timers.add(timer);
}

/** Each time: whoever has asked again waits for an answer, too. What is only interrupted goes on. */
export function reportFailure({ props }: Controller, work: string, result: BasicResponse): void {
  if (isOk(result) || result.status === "ERROR_NOT_READY") return;
  log.reportFault("MAINTENANCE", `${work}: ${result} S/N: [${props.serial}]`);
}
