import type { Controller } from "../../core/controllerClass.ts";
import type { ConvertorClass } from "../../core/converterClass.ts";

export type ListedController = ReturnType<typeof listedController>;

/** A controller as the browser's table has it. The browser sends it back whole with what it wants to change. */
export function listedController(
  { props: converter, info: device, internalMode, line }: ConvertorClass,
  controller: Controller,
) {
  const { props, info, busy, modes } = controller;
  const { memorySizeBits } = info;
  return {
    id: props.id,
    converter: {
      id: converter.id,
      name: converter.name,
      desc: converter.desc,
      type: device.type,
      serial: device.serial,
      address: line.address,
    },
    idOnBus: props.idOnBus,
    type: props.type,
    flags: { ...info.flags },
    subFlags: { ...info.subFlags },
    name: props.name ?? "",
    desc: props.desc ?? "",
    serial: props.serial,
    status: controller.status,
    state: props.state,
    busy,
    inSystem: props.inSystem,
    firmwareVersion: info.firmwareVersion,
    time: controller.time,
    lastConnected: controller.lastConnected,
    eventQty: props.eventQty,
    cardsQty: info.identifiersQtyInMap ?? "-",
    eventMemorySize: memorySizeBits,
    cardsMemorySize: info.idntifiersMaxQty ?? null,
    memorySize: memorySizeBits,
    errorMsg: controller.error ?? "",
    modes: modes.values(),
    /** Whether it hasn't confirmed in a fire that its door is unlocked. */
    isStillLocked: props.inSystem && internalMode === "FIRE" && controller.isStillLocked,
  };
}
