/*
 * Accepts requests to clear a controller's memory or to import its cards and events, and hands
 * them to the command queue of the converter that carries it. Both routes end in one function,
 * which resolves the id, queues the operation and turns the result into an answer.
 */
import type { Request } from "express";
import type { ImportOptions } from "../core/controllerClass.ts";
import { SystemMessage } from "../core/systemLogMessage.ts";
import { isOk } from "../utils/response.ts";
import { carrierOf, controllerIdOf, lockedByEvacuation } from "./devices/onController.ts";
import { type Answer, answerTo, labelled, reasonOf, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

const CONTROLLER_ROUTE = "CONTROLLER_ROUTE";

export const router = createRouter();

/* Both only begin the work: its course shows in the busy mark of the controller, its end in the system journal. */

router.post(
  "/controller/:id/clearMemory",
  route(CONTROLLER_ROUTE, "CONTROLLER_CLEAR_MEMORY", "always", (request) =>
    queueControllerMemoryMaintenance(request, "clear"),
  ),
);

router.post(
  "/controller/:id/import",
  route(CONTROLLER_ROUTE, "CONTROLLER_IMPORT_DATA", "always", (request) => {
    const { cards, events } = request.body;
    // What isn't sent is wanted.
    const options = { cards: (cards ?? true) === true, events: (events ?? true) === true };
    // Refused before the id is looked at. Only a boolean true counts, so `{ cards: "true", events:
    // false }` ends here as well.
    if (!options.cards && !options.events) return { key: "CONTROLLER_ERROR_INVALID_DATA" };
    return queueControllerMemoryMaintenance(request, "import", options);
  }),
);

async function queueControllerMemoryMaintenance(
  request: Request,
  operation: "clear" | "import",
  options?: ImportOptions,
): Promise<Answer> {
  const id = controllerIdOf(request);
  const { commands } = await carrierOf(request, id);
  const queued = commands.queueControllerMaintenance(id, operation, options);
  const named = { "CONTROLLER ID": id };
  if (isOk(queued)) {
    if (operation === "import") return { key: "IMPORT_DATA_START_OK", details: labelled(named) };
    // The key alone would tell the journal that all is cleared.
    const { message: text } = SystemMessage.CLEAR_CONTROLLER_START_OK;
    return { key: "CLEAR_CONTROLLER_OK", text, details: labelled(named) };
  }
  // This has to come before the table below: an evacuation lock has no entry there and would be
  // told as invalid data instead of status 423.
  const locked = lockedByEvacuation(queued, named);
  if (locked) return locked;
  const details = labelled({ ...named, ...reasonOf(queued) });
  // One code covers two cases. `{ busy: true }` gives `CONTROLLER_BUSY_ERROR`; an `ERROR_BUSY`
  // without it, as for a missing line, gives `CONTROLLER_OFFLINE_ERROR`.
  const isBusy = (queued.data as { busy?: boolean } | undefined)?.busy;
  // The last argument serves the codes that the table doesn't name, such as
  // `ERROR_INVALID_ACCESS`.
  return answerTo(
    queued,
    {
      ERROR_BUSY: [isBusy ? "CONTROLLER_BUSY_ERROR" : "CONTROLLER_OFFLINE_ERROR", details],
      ERROR_NOT_READY: ["CONTROLLER_OFFLINE_ERROR", details],
    },
    ["CONTROLLER_ERROR_INVALID_DATA", details],
  );
}
