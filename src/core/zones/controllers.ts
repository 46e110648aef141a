import type { Models } from "../../models/registry.ts";
import { type BasicResponse, unwrap } from "../../utils/response.ts";
import { because } from "../outcome.ts";
import type { MessageKey } from "../systemLogMessage.ts";
import { log } from "./log.ts";

/** Gives a zone these controllers. One that is gone by now is told in the journal, and the others follow. */
export async function replaceControllers(
  { Controller }: Models,
  entityId: number,
  { current, wanted }: { current: readonly number[]; wanted: readonly number[] },
  step: "ENTITY_ADD" | "ENTITY_UPDATE",
): Promise<void> {
  const note = (key: MessageKey, result: BasicResponse) => {
    if (result.status === "ERROR_INVALID_DATA") log.journal(step, key, because(result));
    else unwrap(result);
  };
  for (const id of current)
    if (!wanted.includes(id)) note("ENTITY_CONTROLLER_DELETE_ERROR", await Controller.deleteObject(id));
  for (const id of wanted)
    if (!current.includes(id))
      note("ENTITY_CONTROLLER_ADD_ERROR", await Controller.connectObject(id, entityId));
}
