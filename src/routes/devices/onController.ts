import type { Request } from "express";
import type { Controller } from "../../core/controllerClass.ts";
import type { ConvertorClass } from "../../core/converterClass.ts";
import { Refusal } from "../../core/outcome.ts";
import type { MessageKey } from "../../core/systemLogMessage.ts";
import { models } from "../../models/index.ts";
import { naturalNumber } from "../../utils/numbers.ts";
import { type BasicResponse, isOk } from "../../utils/response.ts";
import { recordOf, whole } from "../frame/fields.ts";
import { idOf } from "../frame/read.ts";
import { type Answer, answerTo, labelled } from "../frame/route.ts";
import { pooledConverter } from "./deviceManager.ts";

interface Found {
  id: number;
  converter: ConvertorClass;
  controller: Controller;
}

export type Work = (found: Found) => Answer | Promise<Answer>;

/** Begins the work with the controller that the path names, or answers what is missing. */
export async function onController(
  request: Request,
  work: Work,
  failed: MessageKey = "CONVETER_GET_ERROR",
): Promise<Answer> {
  const id = naturalNumber(request.params.id);
  const stored = await models.Controller.getConvertertId(id);
  if (!isOk(stored) || id === undefined) {
    const reason = labelled({ MESSAGE: stored.message });
    return answerTo(
      stored,
      {
        ERROR_NOT_FOUND: "CONVETER_GET_ERROR_NOT_FOUND",
        ERROR_INVALID_PARAMETER: ["CONVERTER_GET_ERROR_INVALID_DATA", reason],
      },
      [failed, reason],
    );
  }
  const converter = pooledConverter(request, stored.data);
  if (!converter) {
    const details = labelled({ "CONVERTER ID": stored.data });
    return { key: "CONVETER_GET_ERROR_NOT_FOUND", details, data: stored.data };
  }
  const controller = converter.controllersManager.listMap.get(id);
  if (!controller)
    return { key: "CONTROLLER_ERROR_NOT_FOUND", details: labelled({ "CONTROLLER ID": id }), data: id };
  return work({ id, converter, controller });
}

/** The same for the operator's switches, which answer with other keys. */
export async function onSwitchedController(request: Request, work: Work): Promise<Answer> {
  const id = idOf(request.params.id);
  const converter = await carrierOf(request, id);
  const controller = converter.controllersManager.listMap.get(id);
  return controller ? work({ id, converter, controller }) : unknownController(request);
}

/** The number in the path, for routes that tell a wrong one from one that nobody has. */
export function controllerIdOf({ params }: Request): number {
  const details = labelled({ "CONTROLLER ID": params.id });
  return recordOf(params, { id: whole }, { key: "CONTROLLER_ERROR_WRONG_ID", details }).id;
}

/** The converter of a stored controller. Without one the request ends there. */
export async function carrierOf(request: Request, id: number): Promise<ConvertorClass> {
  const stored = await models.Controller.table.findById(id);
  if (!stored) throw new Refusal(unknownController(request));
  const { converterId } = stored;
  const converter = pooledConverter(request, converterId);
  if (converter) return converter;
  const details = labelled({ "CONVERTER ID": converterId });
  throw new Refusal({ key: "CONVERTER_GET_ERROR_NOT_FOUND", details });
}

function unknownController({ params }: Request): Answer {
  return { key: "CONTROLLER_GET_ERROR_NOT_FOUND", details: labelled({ "CONTROLLER ID": params.id }) };
}

/**
 * Says why a door can't be commanded, if it stands open because of a fire. Its own fire input can hold it while the site is
 * not in fire mode.
 */
export function lockedByEvacuation(
  result: BasicResponse | undefined,
  about: Record<string, unknown>,
): Answer | undefined {
  const { fireLock, isByInput } = (result?.data ?? {}) as { fireLock?: boolean; isByInput?: boolean };
  if (!fireLock) return undefined;
  return {
    key: isByInput ? "FIRE_INPUT_CONTROL_LOCKED" : "FIRE_MODE_CONTROL_LOCKED",
    details: labelled({ ...about, MESSAGE: result?.message }),
    data: result?.data,
  };
}
