import { ModuleLog } from "../../core/moduleLog.ts";
import { Refusal } from "../../core/outcome.ts";
import type { MessageKey } from "../../core/systemLogMessage.ts";
import type { ControllerRow } from "../../models/controller.ts";
import { isOutdated } from "../../models/database/outdated.ts";
import { RowState } from "../../models/database/removal.ts";
import type { EntityRow, ZoneRecord } from "../../models/entity.ts";
import { models } from "../../models/index.ts";
import { type BasicResponse, isOk, unwrap } from "../../utils/response.ts";
import { chosen, optional, recordOf, stamp, whole } from "../frame/fields.ts";
import type { Json } from "../frame/json.ts";
import { type Answer, answerTo, because, route } from "../frame/route.ts";
import { createRouter } from "../frame/router.ts";
import { readZone } from "./zones/zoneBody.ts";
import { savePeriods } from "./zones/zonePeriods.ts";
import { type ZoneTree, zoneTree } from "./zones/zoneTree.ts";

/* The access zones, which requests call objects. */

export type ZonesByParent = Json<ZoneTree>;
export type ListedZone = Json<EntityRow>;
export type EditedZone = Json<ZoneRecord>;
export type FreeController = Json<ControllerRow>;

const ENTITY = "ENTITY";

/** What goes wrong with a single controller doesn't change the answer. */
const log = new ModuleLog(ENTITY);

export const router = createRouter();

router.get(
  "/objects",
  route(ENTITY, "ENTITYS_GET", "failures", async () => {
    const { Entity } = models;
    const zones = await Entity.pullAllWithPeriods();
    // There may be none but removed ones.
    if (isOk(zones) && zones.data.length === 0) return zonesAnswer(await Entity.pullForReport(), () => ({}));
    return zonesAnswer(zones, zoneTree);
  }),
);

router.get(
  "/objectList",
  route(ENTITY, "ENTITYS_GET", "failures", async () => zonesAnswer(await models.Entity.pull())),
);

router.get(
  "/full/objectList",
  route(ENTITY, "ALL_ENTITYS_GET", "failures", async () => zonesAnswer(await models.Entity.pullForReport())),
);

function zonesAnswer<T>(read: BasicResponse<T>, form: (zones: T) => unknown = (zones) => zones): Answer {
  if (isOk(read)) return { key: "ENTITYS_GET_OK", data: form(read.data) };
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
    if (free.status === "ERROR_NOT_FOUND")
      return { key: "CONTROLLERS_FREE_GET_ERROR_NOT_FOUND", status: 204 };
    return { key: "CONTROLLERS_FREE_GET_ERROR", details: because(free) };
  }),
);

router.post(
  "/object",
  route(ENTITY, "ENTITY_ADD", "always", async ({ body }) => {
    const { Entity, Period, connection } = models;
    const invalid = "ENTITY_ADD_ERROR_INVALID_DATA";
    const { info, controllers, timeZones } = readZone(body, {
      empty: "ENTITY_ADD_ERROR_EMPTY_DATA",
      invalid,
      rate: (rate) => `  MESSAGE: [Invalid rate value: [${rate}]]`,
    });
    const { name } = info;
    if (!name) return { key: invalid, details: "  MESSAGE: [Name is empty]" };
    const { parentId } = recordOf(body.info, { parentId: optional(chosen(whole)) }, invalid);
    return connection.alone(async () => {
      if (parentId && !(await isInTree(parentId)))
        return { key: invalid, details: "  MESSAGE: [The parent is gone]" };
      const created = await Entity.createObject({ ...info, name, parentId });
      if (!isOk(created)) {
        const details = because(created);
        return answerTo(created, { ERROR_INVALID_DATA: [invalid, details] }, ["ENTITY_ADD_ERROR", details]);
      }
      const { id } = created.data;
      if (info.isPeriodInheritance === false && timeZones?.length) {
        const periods = timeZones.map((period) => ({ ...period, entityId: id }));
        const added = await Period.add(periods, id);
        if (!isOk(added)) throw new Refusal({ key: "ENTITY_ADD_PERIOD_ERROR", details: because(added) });
      }
      await replaceControllers("ENTITY_ADD", id, [], controllers ?? []);
      await Period.eventUpdate(id);
      return { key: "ENTITY_ADD_OK", details: ` NAME: [${name}]` };
    });
  }),
);

router.put(
  "/object/:id",
  route(ENTITY, "ENTITY_UPDATE", "always", async ({ params, body }) => {
    const { Entity, Period, connection } = models;
    const { id } = recordOf(params, { id: whole }, "ENTITY_UPDATE_ERROR_EMPTY_DATA");
    const subject = ` Entity id: [${id}]`;
    const invalid = "ENTITY_UPDATE_ERROR_INVALID_DATA";
    const { info, controllers, timeZones } = readZone(body, {
      empty: "ENTITY_UPDATE_ERROR_EMPTY_DATA",
      invalid,
      rate: (rate) => `${subject} RATE: [${rate}]`,
    });
    if (info.name === "") return { key: invalid, details: `${subject} NAME is empty` };
    // Taken for an empty list, it would take every door out of the zone.
    if (!controllers) return { key: invalid, details: `${subject} CONTROLLERS are missing` };
    const opened = recordOf(body, { updatedAt: optional(stamp) }, invalid);
    return connection.alone(async () => {
      const parentId = await readParent(body.info, id);
      const zone = await Entity.readObjects(id);
      if (!isOk(zone)) return { key: "ENTITY_GET_ERROR", details: `${subject} MESSAGE: [${zone.message}]` };
      if (isOutdated(zone.data, opened)) return { key: "RECORD_UPDATE_ERROR_OUTDATED", details: subject };
      const hours = await Entity.hoursInEffect();
      const updated = await Entity.updateObject({ ...zone.data, ...info, parentId }, id);
      if (!isOk(updated)) {
        const details = `${subject} MESSAGE: [${updated.message}]`;
        return answerTo(updated, { ERROR: ["ENTITY_UPDATE_ERROR", details] });
      }
      const current = zone.data.controllers.map((controller) => controller.id);
      await replaceControllers("ENTITY_UPDATE", id, current, controllers);
      const { isPeriodInheritance = zone.data.isPeriodInheritance } = info;
      const isTold = await savePeriods({ id, isPeriodInheritance }, timeZones);
      for (const [entityId, text] of await Entity.hoursInEffect())
        if (text !== hours.get(entityId) && !(isTold && entityId === id)) await Period.eventUpdate(entityId);
      return { key: "ENTITY_UPDATE_OK", details: subject };
    });
  }),
);

/** What lies below a removed zone can't be seen any more, while its rules and doors go on. */
async function isInTree(id: number): Promise<boolean> {
  const zone = unwrap(await models.Entity.getSpecific([id])).get(id);
  return zone !== undefined && zone.state !== RowState.REMOVED;
}

/** A zone below itself would drop out of the tree. */
async function readParent(info: unknown, id: number): Promise<number> {
  const { Entity } = models;
  const refused = (reason: string) =>
    ({ key: "ENTITY_UPDATE_ERROR_INVALID_PARENT", details: `  MESSAGE: [${reason}]` }) as const;
  const { parentId } = recordOf(info, { parentId: whole }, refused("No parent"));
  if (parentId === 0) return parentId;
  if (!(await isInTree(parentId))) throw new Refusal(refused("Empty"));
  if ((await Entity.getSubtreeIds(id)).includes(parentId))
    throw new Refusal(refused("The parent is the zone itself or lies below it"));
  return parentId;
}

async function replaceControllers(
  step: string,
  entityId: number,
  current: readonly number[],
  wanted: readonly number[],
): Promise<void> {
  const { Controller } = models;
  const note = (key: MessageKey, result: BasicResponse) => {
    // One that is gone by now.
    if (result.status === "ERROR_INVALID_DATA") log.journal(step, key, because(result));
    else unwrap(result);
  };
  for (const id of current)
    if (!wanted.includes(id)) note("ENTITY_CONTROLLER_DELETE_ERROR", await Controller.deleteObject(id));
  for (const id of wanted)
    if (!current.includes(id))
      note("ENTITY_CONTROLLER_ADD_ERROR", await Controller.connectObject(id, entityId));
}

router.delete(
  "/object/:id",
  route(ENTITY, "ENTITY_DELETE", { journal: "always", user: "core" }, async ({ params }, { journal }) => {
    const { Controller, Entity, connection } = models;
    const { id } = recordOf(params, { id: whole }, "ENTITY_GET_ERROR");
    const about = (key: MessageKey, { message }: BasicResponse) => ({
      key,
      details: ` Entity id: [${id}] MESSAGE: [${message}]`,
    });
    return connection.alone(async () => {
      const refuse = (key: MessageKey, result: BasicResponse) => new Refusal(about(key, result));
      const tell = (key: MessageKey, result: BasicResponse) =>
        connection.onceStored(() => journal(about(key, result)));
      const zone = await Entity.readObjects(id);
      if (!isOk(zone)) return about("ENTITY_GET_ERROR", zone);
      const freed = await Controller.deleteObject(id, "allDelete");
      if (!isOk(freed)) throw refuse("ENTITY_CONTROLLERS_DELETE_ERROR", freed);
      tell("ENTITY_CONTROLLERS_DELETE_OK", freed);
      const moved = await Entity.changeParent(zone.data);
      if (!isOk(moved)) throw refuse("ENTITY_CHANGE_PARENT_ERROR", moved);
      tell("ENTITY_CHANGE_PARENT_OK", moved);
      const deleted = await Entity.deleteObject(id);
      if (isOk(deleted)) return { key: "ENTITY_DELETE_OK", details: ` Entity id: [${id}]` };
      // It was removed before.
      if (deleted.status === "ERROR_ACCESS_DENIED" || deleted.status === "ERROR_NOT_FOUND")
        return about("ENTITY_CHANGE_PARENT_OK", moved);
      throw refuse("ENTITY_DELETE_ERROR", deleted);
    });
  }),
);

router.delete(
  "/object/controller/:id",
  route(ENTITY, "ENTITY_CONTROLLER_DELETE", "always", async ({ params }) => {
    const { id } = recordOf(params, { id: whole }, "ENTITY_CONTROLLER_DELETE_ERROR");
    const freed = await models.Controller.deleteObject(id);
    const subject = ` CONTROLLER ID: [${id}]`;
    if (isOk(freed)) return { key: "ENTITY_CONTROLLER_DELETE_OK", details: subject };
    return { key: "ENTITY_CONTROLLER_DELETE_ERROR", details: `${subject} MESSAGE: [${freed.message}]` };
  }),
);
