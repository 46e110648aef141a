/*
 * Serves the table of controllers from the objects in the pool, and a short list of stored
 * controllers by zone. For the table, the lists of the converters are merged into one entry per
 * device, put into a steady order if the page sorts, turned into rows, and then searched, sorted
 * and cut in memory. The short list is independent of that and reads the database.
 */
import type { Request } from "express";
import type { Controller } from "../core/controllerClass.ts";
import type { ConvertorClass } from "../core/converterClass.ts";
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

/**
 * The only columns a page may sort by, under the names it sends, each with the value to compare. A
 * name that isn't here ends in the error answer of the list.
 */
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
    // Sends the table alone, without key or message around it, as the page reads draw and the
    // counts from the top level.
    const reply: Answer["reply"] = (response, { code, data }) => response.status(code).json(data);
    try {
      // This sort comes before the one by column, so rows with equal values keep the order of
      // their addresses. Without an order in the query, the rows stay as the converters list them.
      const listed = pooled(request);
      // Those of one name keep their places, also when one comes into the system.
      if (request.query.order) listed.sort(byAddress);
      const rows = listed.map((one) => listedController(...one));
      const data = memoryTable(rows, request.query, sortable, searched);
      return { key: "CONTROLLER_LIST_PULL_OK", data, reply };
    } catch (error) {
      // An error still answers with an empty table that repeats the draw, so the page can match it
      // to its request.
      const data = { draw: request.query.draw, recordsTotal: 0, recordsFiltered: 0, data: [] };
      return { key: "UNEXPTED_ERROR", text: (error as Error).message, journal: true, data, reply };
    }
  }),
);

type Pooled = [converter: ConvertorClass, controller: Controller];

function pooled(request: Request): Pooled[] {
  // No id in the path, or one that can't be read, is falsy and means the whole pool. An id that no
  // converter has gives an empty table.
  const wanted = idOf(request.params.id);
  const devices = new Map<string, Pooled>();
  for (const [id, converter] of deviceManager(request).converter.workList) {
    if (wanted && id !== wanted) continue;
    for (const controller of converter.controllersManager.listed) {
      const { id, serial } = controller.props;
      // The serial is made text so that a stored "100" and a found 100 meet under one key. Without
      // a serial the id has to do, and the prefix keeps id 100 apart from serial 100.
      const key = serial ? String(serial) : `id:${id}`;
      const [, known] = devices.get(key) ?? [];
      // Only a strictly lower rank replaces an entry, so on a tie the converter that comes first
      // in the pool keeps it. A replaced entry keeps its place in the Map: 260 stands where 11
      // was.
      if (!known || rank(controller) < rank(known)) devices.set(key, [converter, controller]);
    }
  }
  return [...devices.values()];
}

/** One that is silent stays where it was. */
function byAddress([bus, one]: Pooled, [otherBus, other]: Pooled): number {
  // Orders by converter and, where that difference is 0, by the last address on the bus. With
  // addresses 2, 3 and 4 the controllers 31, 273 and 274 stay in this order, even after 31 has
  // left the bus.
  return bus.props.id - otherBus.props.id || Number(one.lastAddress) - Number(other.lastAddress);
}

/**
 * One device can stand in the lists of two converters: the database gives it to the old one, while it answers on the
 * bus of the new one.
 */
function rank({ props, status }: Controller): number {
  // The lower number wins: 0 for one that is online, 1 for one found but not in the system, 2 for
  // one in the system that isn't online.
  if (status === "ONLINE") return 0;
  return props.inSystem ? 2 : 1;
}

function searched(row: ListedController): object {
  // Takes out the fields that a search must not match. With inSystem left in, a search for "true"
  // would find rows for no visible reason.
  const { id, eventQty, flags, subFlags, inSystem, time, lastConnected, ...shown } = row;
  return shown;
}

router.get(
  "/controllers/shortList/:entityId",
  route(CONTROLLER_ROUTE, "GET_CONTROLLERS_SHORT_LIST", "failures", async ({ params }) => {
    const { entityId } = params;
    // "all" asks without a filter; otherwise the path holds zone ids such as "3,1".
    const found = await models.Controller.pull(entityId === "all" ? undefined : idsOf(entityId));
    if (isOk(found)) return { key: "CONTROLLERS_GET_OK", data: found.data };
    // Zones without controllers are no error for the page, which gets the same key with an empty
    // list.
    if (found.status === "ERROR_NOT_FOUND") return { key: "CONTROLLERS_GET_OK", data: [] };
    return { key: "CONTROLLERS_GET_ERROR", details: labelled({ MESSAGE: found.message }) };
  }),
);
