import type { Controller } from "../../simulator/index.ts";

/** By a command or a byte of its memory, or by an open door. */
export function isEvacuated(controller: Controller): boolean {
  return controller.events().some(({ raw }) => raw.startsWith("260901") || raw.startsWith("09"));
}
