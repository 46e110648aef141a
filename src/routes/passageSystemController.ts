/*
 * Serves passage points over HTTP: one paged read, one read of the whole list, and PUTs that
 * change one side of a point, its state or its name. A PUT takes its fields out of the body with
 * recordOf before it touches models.PassPoint, and outcome turns the model's result into a message
 * key with details. Both reads share getError for failures. Nothing is kept between requests.
 */
import type { MessageKey } from "../core/systemLogMessage.ts";
import { type PassagePoint, shownPassPoint } from "../models/controller.ts";
import { models } from "../models/index.ts";
import type { PassPointRow } from "../models/passPoints.ts";
import { type BasicResponse, isOk, mapped, unwrap } from "../utils/response.ts";
import { flag, maybeText, optional, recordOf, text, whole } from "./frame/fields.ts";
import type { Json } from "./frame/json.ts";
import { bare, pageAnswer } from "./frame/list.ts";
import { complete, type SortColumns, strictTableRequest } from "./frame/read.ts";
import { type Answer, answerTo, route, withStatus } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

const PASSAGE_SYSTEM = "PASSAGE_SYSTEM_CONTROLLER";

export type ListedPassagePoint = Json<PassagePoint>;
export type PassPoint = Json<PassPointRow>;
export type ShownPassPoint = Json<ReturnType<typeof shownPassPoint>>;

/**
 * From the name a table column has in the browser to the database column it is sorted by: a sort
 * on controllerName becomes a sort on plain name, one on passPointName goes to PassPoint.name.
 */
const columns: SortColumns = new Map([
  ["entityName", "Entity.name"],
  ["passPointName", "PassPoint.name"],
  ["controllerName", "name"],
  ["serial", "serial"],
  ["state", "PassPoint.state"],
]);

export const router = createRouter();

router.get(
  "/passagePoints",
  route(PASSAGE_SYSTEM, "PASSAGE_POINTS_GET", "failures", async ({ query }) =>
    bare(
      await pageAnswer(strictTableRequest(complete(query), columns), {
        read: async (page) =>
          mapped(await models.Controller.getPassagePoints(page), (found) => ({
            recordsTotal: found.qtyControllerInDB,
            recordsFiltered: found.qtyControllerFilteredInDB,
            data: found.controllerList,
          })),
        found: "PASSAGE_POINTS_GET_OK",
        failed: getError,
      }),
    ),
  ),
);

router.get(
  "/passagePoints/list",
  route(PASSAGE_SYSTEM, "PASSAGE_POINTS_GET_LIST", "failures", async () => {
    const read = await models.PassPoint.readAll();
    return isOk(read) ? { key: "PASSAGE_POINTS_GET_OK", data: read.data } : getError(read);
  }),
);

function getError(read: BasicResponse): Answer {
  return { key: "PASSAGE_POINTS_GET_ERROR", details: withStatus(read) };
}

const side = {
  controllerId: whole,
  /** 0 for none. What isn't sent stays as it is. */
  entityId: optional(whole),
  title: maybeText,
  isActiveTitle: optional(flag),
};

router.put(
  "/passagePoints/point/:typePoint",
  route(PASSAGE_SYSTEM, "PASSAGE_POINTS_UPDATE", "always", async ({ params, body }) => {
    const { controllerId, entityId, title, isActiveTitle } = recordOf(body, side, "DEFAULT_MESSAGE");
    const typePoint = String(params.typePoint);
    const changed = await models.PassPoint.change(controllerId, entityId, typePoint, title, isActiveTitle);
    // Worked out before the second read, so a refused change goes back at once with its own
    // message and no data.
    const answer = outcome(changed, "PASSAGE_POINTS_UPDATE_OK", "PASSAGE_POINTS_UPDATE_ERROR");
    if (!isOk(changed)) return answer;
    // The page can be older than the other side.
    const stored = unwrap(await models.PassPoint.getByControllerId(controllerId));
    // Key and details still tell of the change; only the data comes from the read after it, so the
    // browser gets both sides as they are stored now.
    return { ...answer, data: shownPassPoint(stored) };
  }),
);

router.put(
  "/passagePoints/state",
  route(PASSAGE_SYSTEM, "PASSAGE_POINTS_STATE_UPDATE", "always", async ({ body }) => {
    const { controllerId, state } = recordOf(body, { controllerId: whole, state: flag }, "DEFAULT_MESSAGE");
    const changed = await models.PassPoint.changeState(controllerId, state);
    return outcome(changed, "PASSAGE_POINTS_UPDATE_OK", "PASSAGE_POINTS_UPDATE_ERROR");
  }),
);

router.put(
  "/passagePoints/name",
  route(PASSAGE_SYSTEM, "PASSAGE_POINTS_CHANGE_NAME", "always", async ({ body }) => {
    const fields = { controllerId: whole, newName: text };
    const { controllerId, newName } = recordOf(body, fields, "DEFAULT_MESSAGE");
    const changed = await models.PassPoint.changeName(controllerId, newName);
    return outcome(changed, "PASSAGE_POINTS_NAME_UPDATE_OK", "PASSAGE_POINTS_NAME_UPDATE_ERROR");
  }),
);

/**
 * A change of point 7 gives the details " Pass point id: 7". A refusal with the message "busy"
 * gives "   MESSAGE: [busy]", under the same key for ERROR and ERROR_INVALID_DATA. A result with
 * another status has no entry here and is left to answerTo.
 */
function outcome(changed: BasicResponse<PassPointRow>, done: MessageKey, failed: MessageKey): Answer {
  if (isOk(changed)) return { key: done, details: ` Pass point id: ${changed.data.id}` };
  const refusal = [failed, `   MESSAGE: [${changed.message}]`] as const;
  return answerTo(changed, { ERROR: refusal, ERROR_INVALID_DATA: refusal });
}
