/*
 * Serves the requests that list, add, change and remove zones, and those that find or free
 * controllers. A handler reads the id and body first, so a misshapen request is refused before the
 * database is touched. The tree, adding, updating and removing go through the shared `zones`,
 * while the flat lists and the controllers are read from `models` directly. What comes back is
 * turned into a message key, with data or details beside it.
 */
import { Zones, type ZoneTree } from "../../core/zones.ts";
import type { ControllerRow } from "../../models/controller.ts";
import type { EntityRow, ZoneRecord } from "../../models/entity.ts";
import { models } from "../../models/index.ts";
import { type BasicResponse, isOk } from "../../utils/response.ts";
import { chosen, optional, recordOf, stamp, whole } from "../frame/fields.ts";
import type { Json } from "../frame/json.ts";
import { type Answer, answerTo, because, route } from "../frame/route.ts";
import { createRouter } from "../frame/router.ts";
import { readZone } from "./zoneBody.ts";

/* The access zones, which requests call objects. */

export type ZonesByParent = Json<ZoneTree>;
export type ListedZone = Json<EntityRow>;
export type EditedZone = Json<ZoneRecord>;
export type FreeController = Json<ControllerRow>;

const ENTITY = "ENTITY";

const zones = new Zones(models);

export const router = createRouter();

router.get(
  "/objects",
  route(ENTITY, "ENTITYS_GET", "failures", async () => zonesAnswer(await zones.tree())),
);

router.get(
  "/objectList",
  route(ENTITY, "ENTITYS_GET", "failures", async () => zonesAnswer(await models.Entity.pull())),
);

router.get(
  "/full/objectList",
  route(ENTITY, "ALL_ENTITYS_GET", "failures", async () => zonesAnswer(await models.Entity.pullForReport())),
);

/**
 * Shared by the three lists above, so they answer with the same keys whatever they read. Finding
 * nothing has a key of its own; any other failed status falls back to `failed`, which carries the
 * reason.
 */
function zonesAnswer(read: BasicResponse): Answer {
  if (isOk(read)) return { key: "ENTITYS_GET_OK", data: read.data };
  const failed = ["ENTITYS_GET_ERROR", because(read)] as const;
  return answerTo(read, { ERROR_NOT_FOUND: "ENTITYS_GET_ERROR_NOT_FOUND" }, failed);
}

router.get(
  "/object/:id/params",
  route(ENTITY, "ENTITY_GET", "failures", async ({ params }) => {
    const { id } = recordOf(params, { id: whole }, "ENTITY_GET_ERROR_NOT_FOUND");
    const zone = await models.Entity.readObjects(id);
    if (isOk(zone)) return { key: "ENTITY_GET_OK", data: zone.data };
    const notFound = ["ENTITY_GET_ERROR_NOT_FOUND", `  Entity ID: [${id}]`] as const;
    return answerTo(zone, { ERROR_NOT_FOUND: notFound }, ["ENTITY_GET_ERROR", because(zone)]);
  }),
);

router.get(
  "/object/controllers/free",
  route(ENTITY, "CONTROLLER_GET", "failures", async () => {
    const free = await models.Controller.readWithoutObjects();
    if (isOk(free)) return { key: "CONTROLLERS_GET_OK", data: free.data };
    // Having no free controller is an ordinary state, so it is answered with 204 and not as a
    // failure with a reason.
    if (free.status === "ERROR_NOT_FOUND")
      return { key: "CONTROLLERS_FREE_GET_ERROR_NOT_FOUND", status: 204 };
    return { key: "CONTROLLERS_FREE_GET_ERROR", details: because(free) };
  }),
);

router.post(
  "/object",
  route(ENTITY, "ENTITY_ADD", "always", async ({ body }) => {
    const invalid = "ENTITY_ADD_ERROR_INVALID_DATA";
    // `readZone` leaves the parent out, because adding and updating have different rules for it.
    // `belongings` is what remains beside `info`: the controllers and the time zones, either of
    // which may be undefined here.
    const { info, ...belongings } = readZone(body, {
      empty: "ENTITY_ADD_ERROR_EMPTY_DATA",
      invalid,
      rate: (rate) => `  MESSAGE: [Invalid rate value: [${rate}]]`,
    });
    const { name } = info;
    // The name arrives trimmed and may be missing, so undefined, "" and "   " are all refused
    // here. Past this line it is a filled string.
    if (!name) return { key: invalid, details: "  MESSAGE: [Name is empty]" };
    // A new zone may come without a parent, unlike an updated one.
    const { parentId } = recordOf(body.info, { parentId: optional(chosen(whole)) }, invalid);
    return zones.add({ ...info, name, parentId }, belongings);
  }),
);

router.put(
  "/object/:id",
  route(ENTITY, "ENTITY_UPDATE", "always", async ({ params, body }) => {
    const { id } = recordOf(params, { id: whole }, "ENTITY_UPDATE_ERROR_EMPTY_DATA");
    const subject = ` Entity id: [${id}]`;
    const invalid = "ENTITY_UPDATE_ERROR_INVALID_DATA";
    const { info, controllers, timeZones } = readZone(body, {
      empty: "ENTITY_UPDATE_ERROR_EMPTY_DATA",
      invalid,
      rate: (rate) => `${subject} RATE: [${rate}]`,
    });
    // A missing name passes, as undefined, and only one that is empty after trimming is refused.
    // Adding is stricter and needs a name.
    if (info.name === "") return { key: invalid, details: `${subject} NAME is empty` };
    // Taken for an empty list, a missing one would take every door out of the zone.
    if (!controllers) return { key: invalid, details: `${subject} CONTROLLERS are missing` };
    const opened = recordOf(body, { updatedAt: optional(stamp) }, invalid);
    // The parent is required here: without a whole number the update ends with `noParent`, before
    // `zones.update` is called.
    const { parentId } = recordOf(body.info, { parentId: whole }, noParent);
    return zones.update(id, { ...info, parentId }, { controllers, timeZones }, opened);
  }),
);

/**
 * Declared below the route that uses it, which works because the handler reads it when a request
 * comes, after the module has been evaluated.
 */
const noParent = { key: "ENTITY_UPDATE_ERROR_INVALID_PARENT", details: "  MESSAGE: [No parent]" } as const;

router.delete(
  "/object/:id",
  route(ENTITY, "ENTITY_DELETE", { journal: "always", user: "core" }, ({ params }) =>
    zones.remove(recordOf(params, { id: whole }, "ENTITY_GET_ERROR").id),
  ),
);

router.delete(
  "/object/controller/:id",
  route(ENTITY, "ENTITY_CONTROLLER_DELETE", "always", async ({ params }) => {
    const { id } = recordOf(params, { id: whole }, "ENTITY_CONTROLLER_DELETE_ERROR");
    const freed = await models.Controller.deleteObject(id);
    const subject = ` CONTROLLER ID: [${id}]`;
    if (isOk(freed)) return { key: "ENTITY_CONTROLLER_DELETE_OK", details: subject };
    // Whatever the failure, the key is the same, so the message in the details is what tells one
    // cause from another.
    return { key: "ENTITY_CONTROLLER_DELETE_ERROR", details: `${subject} MESSAGE: [${freed.message}]` };
  }),
);
