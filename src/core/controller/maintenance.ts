import { type BasicResponse, isOk, ok } from "../../utils/response.ts";
import { log } from "./log.ts";
import type { Bus, Controller } from "./types.ts";

/** Carries out what an operator has asked for, who can ask again for what has failed. The work tells itself how it ended. */
export async function maintain(controller: Controller, bus: Bus): Promise<BasicResponse> {
  const result = await controller.maintenance?.(controller, bus);
  if (result?.status === "ERROR_NOT_READY") return result;
  controller.maintenance = undefined;
  return ok("Nothing is left to be done");
}

/** Each time: whoever has asked again waits for an answer, too. What is only interrupted goes on. */
export function reportFailure({ props }: Controller, work: string, result: BasicResponse): void {
  if (isOk(result) || result.status === "ERROR_NOT_READY") return;
  log.reportFault("MAINTENANCE", `${work}: ${result} S/N: [${props.serial}]`);
}
