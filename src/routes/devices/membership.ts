import type { Request } from "express";
import type { AddedController, Controller, ControllerManager } from "../../core/controllerClass.ts";
import type { ConvertorClass } from "../../core/converterClass.ts";
import { isOk } from "../../utils/response.ts";
import { maybeText, optional, text, whole } from "../frame/fields.ts";
import { deviceManager } from "./deviceManager.ts";

/** What the row of a controller that was found on a bus tells of the device. */
export const foundDevice = {
  idOnBus: optional(whole),
  type: text,
  serial: maybeText,
  state: maybeText,
};

/** Puts a controller into the system, or moves it there from another converter. */
export async function addController(
  request: Request,
  converter: ConvertorClass,
  fields: AddedController,
): ReturnType<ControllerManager["add"]> {
  const added = await converter.commands.addController(fields);
  if (isOk(added)) {
    const serial = String(added.data.serial);
    await leaveOthers(request, converter, ({ props }) => String(props.serial) === serial);
  }
  return added;
}

export async function deleteController(
  request: Request,
  converter: ConvertorClass,
  id: number,
  successorId?: number,
) {
  const deleted = await converter.commands.deleteController(id, successorId);
  if (isOk(deleted)) await leaveOthers(request, converter, ({ props }) => props.inSystem && props.id === id);
  return deleted;
}

/** Whoever has it in the list goes on polling it. */
async function leaveOthers(
  request: Request,
  converter: ConvertorClass,
  isGone: (controller: Controller) => boolean,
): Promise<void> {
  for (const other of deviceManager(request).converter.workList.values())
    if (other !== converter) await other.controllersManager.release(isGone);
}
