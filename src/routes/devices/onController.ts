import type { Request } from "express";
import type { Controller } from "../../core/controllerClass.ts";
import type { ConvertorClass } from "../../core/converterClass.ts";
import type { MessageKey } from "../../core/systemLogMessage.ts";
import { models } from "../../models/index.ts";
import { isOk } from "../../utils/response.ts";
import { wholeNumber } from "../frame/read.ts";
import { type Answer, answerTo, labelled } from "../frame/route.ts";
import { pooledConverter } from "./deviceManager.ts";

interface Found {
  id: number;
  converter: ConvertorClass;
  controller: Controller;
}

type Work = (found: Found) => Answer | Promise<Answer>;

/** Begins the work with the controller that the path names, or answers what is missing. */
export async function onController(
  request: Request,
  work: Work,
  failed: MessageKey = "CONVETER_GET_ERROR",
): Promise<Answer> {
  const id = wholeNumber(request.params.id);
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
  const id = wholeNumber(request.params.id);
  const unknown = {
    key: "CONTROLLER_GET_ERROR_NOT_FOUND",
    details: labelled({ "CONTROLLER ID": request.params.id }),
  } as const;
  const stored = await models.Controller.table.findById(id);
  if (!stored) return unknown;
  const converter = pooledConverter(request, stored.converterId);
  if (!converter) {
    const details = labelled({ "CONVERTER ID": stored.converterId });
    return { key: "CONVERTER_GET_ERROR_NOT_FOUND", details };
  }
  const controller = converter.controllersManager.listMap.get(stored.id);
  return controller ? work({ id: stored.id, converter, controller }) : unknown;
}

/** A controller can be in evacuation by itself, while the site is not in fire mode. */
export function unlessInFire(work: Work): Work {
  return (found) => {
    const refusal = found.converter.checkFireLock(found.controller);
    if (!refusal) return work(found);
    return {
      key: "FIRE_MODE_CONTROL_LOCKED",
      details: labelled({ "CONTROLLER ID": found.id, MESSAGE: refusal.message }),
      data: { fireLock: true },
    };
  };
}
