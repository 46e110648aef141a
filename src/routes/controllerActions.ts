/*
 * Lists the card changes that still wait for a controller, and deletes one of them. Both routes
 * ask isListedRevocation whether a change takes a card away: the list passes the result on as
 * isRevocation, and the deletion refuses such a change. A waiting change exists twice, as a stored
 * record and in the queue of the running controller, so a deletion has to reach both.
 */
import { isListedRevocation } from "../core/controllerClass.ts";
import type { ListedAction } from "../models/controllerActionListModel.ts";
import { models } from "../models/index.ts";
import { naturalNumber } from "../utils/numbers.ts";
import { isOk, mapped } from "../utils/response.ts";
import { deviceManager } from "./devices/deviceManager.ts";
import type { Json } from "./frame/json.ts";
import { pageAnswer } from "./frame/list.ts";
import { idOf, strictTableRequest } from "./frame/read.ts";
import { labelled, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

const CONTROLLER_ROUTE = "CONTROLLER_ROUTE";

/**
 * The row of the list as it looks after JSON, with the mark that the route adds.
 */
export type PendingCardAction = Json<ListedAction & { isRevocation: boolean }>;

export const router = createRouter();

/**
 * From the names of the page's columns to those of the model. The number of a card lies in the
 * joined Identifier, hence the path.
 */
const sortable = new Map([
  ["accessType", "accessType"],
  ["statusFlags", "statusFlags"],
  ["createdAt", "createdAt"],
  ["identifier", "Identifier.number"],
]);

/** Changes of cards that a controller hasn't got yet. */
router.get(
  "/controller/:id/actions",
  route(
    CONTROLLER_ROUTE,
    "CONTROLLERS_ACTIONS_LIST",
    { journal: "failures", console: "failures" },
    (request) => {
      const { params, query } = request;
      // The page is read first and then marked row by row; the totals pass through unchanged. The
      // mark tells the page beforehand which rows the deletion below would refuse.
      return pageAnswer(strictTableRequest(query, sortable), {
        read: async (page) =>
          mapped(
            await models.ControllerAction.getAllByCntrlIdAndFilter(page, idOf(params.id)),
            ({ data, ...totals }) => ({
              ...totals,
              data: data.map((action) => ({ ...action, isRevocation: isListedRevocation(action) })),
            }),
          ),
        found: "CONTROLLERS_ACTIONS_GET_OK",
        // Invalid parameters have a key of their own and come with data, so the table has
        // something to show. Other failures are answered with the message alone.
        failed: (read, data) => {
          const details = labelled({ MESSAGE: read.message });
          if (read.status !== "ERROR_INVALID_PARAMETER") return { key: "DEFAULT_MESSAGE", details };
          return { key: "CONTROLLERS_ACTIONS_GET_ERROR_INVALID_DATA", details, data };
        },
        range: query,
      });
    },
  ),
);

/**
 * The controller won't get it any more, unless it is just getting it. What takes a card away stays: the door would open for
 * it ever after. The list that was clicked may be older than that.
 */
router.delete(
  "/controller/:controllerId/action/:actionId",
  route(CONTROLLER_ROUTE, "CONTROLLER_ACTION_DELETE", { journal: "always", console: "failures" }, (request) =>
    models.ControllerAction.handovers.alone(async () => {
      // Everything from the lookup to the clearing of the queue runs within handovers.alone.
      // Outside it, the change could be handed over between the check and the deletion.
      const { params } = request;
      // What isn't a natural number becomes undefined. The lookups take 0 for it, while delete is
      // given the undefined itself.
      const [controllerId, actionId] = [params.controllerId, params.actionId].map(naturalNumber);
      // Read anew, because the mark in the page's list may be out of date. If nothing is found the
      // deletion is still tried, and its result makes the answer.
      const action = await models.ControllerAction.findListed(controllerId ?? 0, actionId ?? 0);
      if (action && isListedRevocation(action)) return { key: "CONTROLLER_ACTION_DELETE_ERROR_INVALID_DATA" };
      const deleted = await models.ControllerAction.delete(controllerId, actionId);
      if (!isOk(deleted)) return { key: "DEFAULT_MESSAGE", details: labelled({ MESSAGE: deleted.message }) };
      // The record goes first: if that fails, the queue stays as it is and the two still agree.
      // Without this second step the running controller would keep the change in its queue. A
      // controller that the converter doesn't know has no queue to clear.
      const controller = deviceManager(request).converter.getController(controllerId ?? 0);
      controller?.resources.identifiersActionsList.clearInQueue(actionId ?? 0);
      return { key: "CONTROLLER_ACTION_DELETE_OK", data: null };
    }),
  ),
);
