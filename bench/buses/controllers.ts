import { type ControllerOptions, mixedControllers } from "../../simulator/index.ts";

/** The controllers of one of several buses: no serial number is there twice. */
export function controllersOfBus(bus: number, count: number): ControllerOptions[] {
  return mixedControllers(count).map((options) => ({
    ...options,
    serial: 1000 + bus * 200 + options.address,
  }));
}
