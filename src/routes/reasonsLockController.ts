/*
 * Lists, reads, adds, changes and deletes the reasons for a lock. Each route asks
 * models.ReasonsLockMode and turns the status of the result into a message key, with the model's
 * own account as details when it failed. An id from the path goes through idOf, so "abc" becomes 0
 * and is looked up like any other id.
 */
import type { Request } from "express";
import { models } from "../models/index.ts";
import type { UsedReason } from "../models/reasonsLockMode.ts";
import { isOk } from "../utils/response.ts";
import { type Field, recordOf, text } from "./frame/fields.ts";
import type { Json } from "./frame/json.ts";
import { idOf } from "./frame/read.ts";
import { because, route, withStatus } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

const REASONS_LOCK = "REASONAS_LOCK";

export type ListedReason = Json<UsedReason>;

export const router = createRouter();

router.get(
  "/reasons-lock",
  route(REASONS_LOCK, "REASONAS_LOCK_GET", "failures", async () => {
    const read = await models.ReasonsLockMode.readAllData();
    if (isOk(read)) return { key: "REASONAS_LOCK_GET_OK", data: read.data };
    // The model reports an empty table as not found. For a list that is no failure, so the browser
    // gets an empty one.
    if (read.status === "ERROR_NOT_FOUND") return { key: "REASONAS_LOCK_GET_OK", data: [] };
    return { key: "UNEXPTED_ERROR", details: because(read) };
  }),
);

router.get(
  "/reason-lock/:id",
  route(REASONS_LOCK, "REASONA_LOCK_GET", "failures", async ({ params }) => {
    const read = await models.ReasonsLockMode.getById(idOf(params.id));
    if (isOk(read)) return { key: "REASON_LOCK_GET_OK", data: read.data };
    return { key: "REASONA_LOCK_GET_ERROR", details: withStatus(read) };
  }),
);

/**
 * The default steps in only for undefined, so a field that wasn't sent becomes an empty text,
 * while null goes on to text as it is.
 */
const orEmpty: Field<string> = (sent = "") => text(sent);

/**
 * Adding and changing take the same fields; the key passed in lets a body that can't be read be
 * refused under the route's own message.
 */
function reasonIn({ body }: Request, refusal: "REASONA_LOCK_ADD_ERROR" | "REASONA_LOCK_UPDATE_ERROR") {
  return recordOf(body, { fullTitel: orEmpty, abbreviation: orEmpty }, refusal);
}

router.post(
  "/reason-lock",
  route(REASONS_LOCK, "REASONA_LOCK_ADD", "failures", async (request) => {
    const added = await models.ReasonsLockMode.addReason(reasonIn(request, "REASONA_LOCK_ADD_ERROR"));
    if (isOk(added)) return { key: "REASONA_LOCK_ADD_OK", data: added.data };
    return { key: "REASONA_LOCK_ADD_ERROR", details: withStatus(added) };
  }),
);

router.put(
  "/reason-lock/:id",
  route(REASONS_LOCK, "REASONA_LOCK_UPDATE", "failures", async (request) => {
    const reason = reasonIn(request, "REASONA_LOCK_UPDATE_ERROR");
    const updated = await models.ReasonsLockMode.updateData(idOf(request.params.id), reason);
    if (isOk(updated)) return { key: "REASONA_LOCK_UPDATE_OK", data: null };
    return { key: "REASONA_LOCK_UPDATE_ERROR", details: withStatus(updated) };
  }),
);

router.delete(
  "/reason-lock/:id",
  route(REASONS_LOCK, "REASONA_LOCK_DELETE", "failures", async ({ params }) => {
    const { ReasonsLockMode } = models;
    const id = idOf(params.id);
    // Has to come before the delete. A reason in use gets its own message, and a check that failed
    // for another cause stops the delete as well, since it leaves open whether the reason is used.
    const checked = await ReasonsLockMode.usageCheck(id);
    if (checked.status === "ERROR_ALREADY_ASSIGNED")
      return { key: "REASONA_LOCK_ALREADY_IN_USE", details: withStatus(checked) };
    if (!isOk(checked)) return { key: "REASONA_LOCK_CHECK_USE_ERROR", details: withStatus(checked) };
    const deleted = await ReasonsLockMode.delete(id);
    if (isOk(deleted)) return { key: "REASONA_LOCK_DELETE_OK", data: null };
    return { key: "REASONA_LOCK_DELETE_ERROR", details: withStatus(deleted) };
  }),
);
