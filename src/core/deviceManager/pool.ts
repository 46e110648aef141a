import type { Controller } from "../controllerClass.ts";
import type { ConvertorClass } from "../converterClass.ts";
import { type ConverterStatus, getConverterModeName } from "../vantelTypes.ts";

/** What is known of a converter now. Its line can hold a key, which must not leave the server. */
export type ConverterEntry = ReturnType<ConverterPool["getlist"]>[number];

/** Every converter that the server knows: those of the system, and those that were only found. */
export class ConverterPool {
  /** By id. One that was only found has a temporary one. */
  readonly workList = new Map<number, ConvertorClass>();

  /** Those of the system. */
  *controllers(): Generator<Controller> {
    for (const { controllersManager } of this.workList.values())
      for (const controller of controllersManager.listMap.values())
        if (controller.props.inSystem) yield controller;
  }

  /** Whether any door has been in evacuation since the server's start. */
  get hasEvacuated(): boolean {
    return [...this.workList.values()].some(({ controllersManager }) =>
      [...controllersManager.listMap.values()].some((controller) => controller.hasEvacuated),
    );
  }

  /** Of two with the same id the one that is polled: the other was only found on a bus. */
  getController(id: number): Controller | undefined {
    let found: Controller | undefined;
    for (const { controllersManager } of this.workList.values()) {
      const controller = controllersManager.listMap.get(id);
      if (controller?.props.inSystem) return controller;
      found ??= controller;
    }
    return found;
  }

  getlist() {
    return Array.from(this.workList.values(), (converter) => {
      const { client, controllersManager, info, line, modeCheck, props } = converter;
      const { converterMode } = modeCheck;
      return {
        info: {
          ...info,
          mode: converterMode === undefined ? undefined : getConverterModeName(converterMode),
          status: getConverterStatus(converter),
          controllerQty: controllersManager.listMap.size,
        },
        props: { ...props },
        line: { ...line, address: client?.props.address ?? line.address },
      };
    });
  }
}

/** The first reason for which nothing goes over the line, or else the state of the line. */
export function getConverterStatus(converter: ConvertorClass): ConverterStatus | undefined {
  const { client, deviceMismatch, modeCheck, props, status } = converter;
  if (props.inSystem && props.state === "DISACTIVE") return "DISACTIVE";
  if (client?.connState === "FORBIDDEN") return client.transportFailed ? "DISCONNECTED" : "FORBIDDEN";
  if (deviceMismatch) return "DEVICE_MISMATCH";
  return modeCheck.wrongMode ? "WRONGMODE" : status;
}
