import { type Controller, type ControllerOptions, mixedControllers } from "../../simulator/index.ts";

/** The controllers of one of several buses: no serial number is there twice. */
export function controllersOfBus(bus: number, count: number): ControllerOptions[] {
  return mixedControllers(count).map((options) => ({
    ...options,
    serial: 1000 + bus * 200 + options.address,
  }));
}

/** By a command or a byte of its memory, or by an open door. */
export function isEvacuated(controller: Controller): boolean {
  return controller.events().some(({ raw }) => raw.startsWith("260901") || raw.startsWith("09"));
}
