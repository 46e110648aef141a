import type { Request } from "express";
import type { ControllerRow } from "../models/controller.ts";
import { models } from "../models/index.ts";
import { isOk } from "../utils/response.ts";
import { deviceManager } from "./devices/deviceManager.ts";
import { type ListedController, listedController } from "./devices/listedController.ts";
import type { Json } from "./frame/json.ts";
import { memoryTable } from "./frame/memoryTable.ts";
import { idOf, idsOf } from "./frame/read.ts";
import { type Answer, labelled, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

export type ZoneController = Json<ControllerRow>;

const CONTROLLER_ROUTE = "CONTROLLER_ROUTE";

export const router = createRouter();

const sortable = new Map<unknown, (row: ListedController) => unknown>([
  ["status", ({ status }) => status],
  ["converterName", ({ converter }) => converter.name],
  ["serial", ({ serial }) => serial],
  ["controllerName", ({ name }) => name],
  ["identifier", ({ cardsQty }) => cardsQty],
  ["active", ({ state }) => state],
]);

/** Every open screen asks for it every few seconds, so that it reads nothing but the objects of the devices. */
router.get(
  ["/controllers", "/converter/:id/controllers"],
  route(CONTROLLER_ROUTE, "CONTROLLER_LIST", "exceptions", (request) => {
    const reply: Answer["reply"] = (response, { code, data }) => response.status(code).json(data);
    try {
      const rows = pooledRows(request);
      // Those of one name keep their places, also when one comes into the system.
      if (request.query.order) rows.sort(byAddress);
      const data = memoryTable(rows, request.query, sortable, searched);
      return { key: "CONTROLLER_LIST_PULL_OK", data, reply };
    } catch (error) {
      const data = { draw: request.query.draw, recordsTotal: 0, recordsFiltered: 0, data: [] };
      return { key: "UNEXPTED_ERROR", text: (error as Error).message, journal: true, data, reply };
    }
  }),
);

function pooledRows(request: Request): ListedController[] {
  const wanted = idOf(request.params.id);
  const rows = new Map<string, ListedController>();
  for (const [id, converter] of deviceManager(request).converter.workList) {
    if (wanted && id !== wanted) continue;
    for (const controller of converter.controllersManager.listMap.values()) {
      if (controller.isGone) continue;
      const row = listedController(converter, controller);
      const key = row.serial ? String(row.serial) : `id:${row.id}`;
      const known = rows.get(key);
      if (!known || rank(row) < rank(known)) rows.set(key, row);
    }
  }
  return [...rows.values()];
}

function byAddress(first: ListedController, second: ListedController): number {
  return first.converter.id - second.converter.id || Number(first.idOnBus) - Number(second.idOnBus);
}

/**
 * One device can stand in the lists of two converters: the database gives it to the old one, while it answers on the
 * bus of the new one.
 */
function rank({ status, inSystem }: ListedController): number {
  if (status === "ONLINE") return 0;
  return inSystem ? 2 : 1;
}

function searched(row: ListedController): object {
  const { id, eventQty, flags, subFlags, inSystem, time, lastConnected, ...shown } = row;
  return shown;
}

router.get(
  "/controllers/shortList/:entityId",
  route(CONTROLLER_ROUTE, "GET_CONTROLLERS_SHORT_LIST", "failures", async ({ params }) => {
    const { entityId } = params;
    const found = await models.Controller.pull(entityId === "all" ? undefined : idsOf(entityId));
    if (isOk(found)) return { key: "CONTROLLERS_GET_OK", data: found.data };
    if (found.status === "ERROR_NOT_FOUND") return { key: "CONTROLLERS_GET_OK", data: [] };
    return { key: "CONTROLLERS_GET_ERROR", details: labelled({ MESSAGE: found.message }) };
  }),
);
