import { type BasicResponse, isOk } from "../../utils/response.ts";
import {
  type AddedController,
  type Controller,
  type ControllerManager,
  FireReason,
} from "../controllerClass.ts";
import { type ConvertorClass, isSameNumber } from "../converterClass.ts";
import { type ConverterStatus, getConverterModeName } from "../vantelTypes.ts";

/** What is known of a converter now. Its line can hold a key, which must not leave the server. */
export type ConverterEntry = ReturnType<ConverterPool["getlist"]>[number];

/** Every converter that the server knows: those of the system, and those that were only found. */
export class ConverterPool {
  /** All converters by their ids. One that was only found has a temporary one. */
  readonly workList = new Map<number, ConvertorClass>();

  /** All controllers of the system. */
  *controllers(): Generator<Controller> {
    for (const { controllersManager } of this.workList.values())
      for (const controller of controllersManager.listMap.values())
        if (controller.props.inSystem) yield controller;
  }

  /** How many doors may still be locked in a fire. */
  get stillLocked(): number {
    return [...this.controllers()].filter(({ isStillLocked }) => isStillLocked).length;
  }

  /**
   * How many doors are still in an evacuation that the system has begun, also when they have left the system since. Those
   * that are switched off don't count.
   */
  get stillEvacuated(): number {
    const controllers = this.switchedOn.filter(({ isEvacuated }) => isEvacuated);
    // One that hangs on another bus by now is listed there, too.
    const doors = [...new Map(controllers.map((one) => [one.props.device, one])).values()];
    // The others have begun by themselves, and as long as their fire inputs are closed nobody else can lock them.
    const commanded = doors.filter(
      ({ fireReason, fireState }) => fireState === 0 || fireReason === FireReason.ON_BY_COMMAND,
    );
    // Commanded as well, they don't tell when their inputs open. Where there are no others, that has to be ended, too.
    return commanded.length || doors.length;
  }

  /** How many doors only their own fire inputs hold open. */
  get heldByInputs(): number {
    return this.switchedOn.filter(({ isHeldAfterFire }) => isHeldAfterFire).length;
  }

  private get switchedOn(): Controller[] {
    return [...this.workList.values()]
      .filter(({ props }) => props.state === "ACTIVE")
      .flatMap(({ controllersManager }) => [...controllersManager.listMap.values()])
      .filter(({ props }) => props.state !== "DISACTIVE");
  }

  /** Finds a converter by the number that the device itself tells. */
  getConverter(serial: string | undefined): ConvertorClass | undefined {
    return [...this.workList.values()].find(({ props }) => isSameNumber(props.serial, serial));
  }

  /** Finds, of two with the same id, the one that is polled: the other was only found on a bus. */
  getController(id: number): Controller | undefined {
    let found: Controller | undefined;
    for (const { controllersManager } of this.workList.values()) {
      const controller = controllersManager.listMap.get(id);
      if (controller?.props.inSystem) return controller;
      found ??= controller;
    }
    return found;
  }

  /** Puts a controller into the system, or moves it there from another converter. */
  async addController(
    converter: ConvertorClass,
    fields: AddedController,
  ): ReturnType<ControllerManager["add"]> {
    const added = await converter.commands.addController(fields);
    if (isOk(added)) {
      const serial = String(added.data.serial);
      await this.leaveOthers(converter, ({ props }) => String(props.serial) === serial);
    }
    return added;
  }

  /** A successor takes over the past of the door. */
  async deleteController(
    converter: ConvertorClass,
    id: number,
    successorId?: number,
  ): Promise<BasicResponse> {
    const deleted = await converter.commands.deleteController(id, successorId);
    if (isOk(deleted)) await this.leaveOthers(converter, ({ props }) => props.inSystem && props.id === id);
    return deleted;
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
          controllerQty: controllersManager.listed.length,
        },
        props: { ...props },
        line: { ...line, address: client?.props.address ?? line.address },
      };
    });
  }

  /** Whoever has it in the list goes on polling it. */
  private async leaveOthers(
    converter: ConvertorClass,
    isGone: (controller: Controller) => boolean,
  ): Promise<void> {
    for (const other of this.workList.values())
      if (other !== converter) await other.controllersManager.release(isGone);
  }
}

/** The first reason for which nothing goes over the line, or else the state of the line. */
function getConverterStatus(converter: ConvertorClass): ConverterStatus | undefined {
  const { client, deviceMismatch, modeCheck, props, status } = converter;
  if (props.inSystem && props.state === "DISACTIVE") return "DISACTIVE";
  if (client?.connState === "FORBIDDEN") return client.transportFailed ? "DISCONNECTED" : "FORBIDDEN";
  if (deviceMismatch) return "DEVICE_MISMATCH";
  return modeCheck.wrongMode ? "WRONGMODE" : status;
}
