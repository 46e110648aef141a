import type { Controller } from "../../simulator/index.ts";

/** Whether a command, a byte of its memory or an open door has told the controller of the evacuation. */
export function isEvacuated(controller: Controller): boolean {
  return controller.events().some(({ raw }) => raw.startsWith("260901") || raw.startsWith("09"));
}
