/*
 * Serves the access map to the pages that manage people: by person and a page at a time, or by
 * zone, and starts a build or a synchronisation of cards on request. Each route finds the handler
 * through its request and turns the result into a message key with data or details. The lists by
 * person and by zone are handed over to be sent in pieces. Reading by person takes the map as it
 * stands and builds nothing.
 */
import type { Request } from "express";
import type { WorkerAccess } from "../core/workersManagment.ts";
import type { ZoneRecord } from "../models/entity.ts";
import { isOk } from "../utils/response.ts";
import type { Json } from "./frame/json.ts";
import { inPieces } from "./frame/pieces.ts";
import { idsOf, loginOf, PAGE_LIMIT } from "./frame/read.ts";
import { because, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";
import { serviceOf } from "./frame/service.ts";

const EMPLOYEE_MANAGMENT = "EMPLOYEE_MANAGMENT";

/** A page of the access map: some people, and all zones by their ids. */
export interface AccessRulesPage {
  /**
   * Derived from the function that makes the rows, so the type follows when a row changes.
   */
  accessRules: Json<ReturnType<typeof listedWorker>>[];
  entities: Record<number, Json<ZoneRecord>>;
  recordsFiltered: number;
  recordsTotal: number;
}

export const router = createRouter();

const builder = (request: Request) => serviceOf(request, "WorkersMangement");

router.get(
  "/workersManagment/workers/rules",
  route(EMPLOYEE_MANAGMENT, "ACCESS_RULES_EPLOYEES_GET", "exceptions", (request) => {
    const { workersAccessRulesMap: workers, entitiesMap } = builder(request);
    // The page is copied out of the map here, so rows that are made later still belong to the same
    // selection.
    const page = pageOf([...workers.values()], request.query);
    return {
      key: "ACCESS_RULES_MAP_GET_OK",
      data: {
        accessRules: listedWorkers(page),
        entities: Object.fromEntries(entitiesMap),
        recordsFiltered: workers.size,
        recordsTotal: workers.size,
      },
      reply: inPieces,
    };
  }),
);

router.get(
  "/workersManagment/entities/rules",
  route(EMPLOYEE_MANAGMENT, "ACCESS_ENTITIES_GET", "exceptions", async (request) => ({
    key: "ACCESS_RULES_MAP_GET_OK",
    data: await builder(request).workersRulesInEntities(),
    reply: inPieces,
  })),
);

/** How a synchronisation goes on, its controllers tell. */
const sync = route(EMPLOYEE_MANAGMENT, "ACCESS_RULES_GET", "exceptions", async (request) => {
  const { body } = request;
  // The field may come under either name, with or without brackets. Only if the first is missing
  // or null does the second count.
  const chosen = body?.controller_id ?? body?.["controller_id[]"];
  const origin = { mode: "MANUAL", user: loginOf(request) } as const;
  // Undefined stands for all controllers and must stay apart from an empty list, which stands for
  // none.
  const asked = await builder(request).syncIdentifiers(
    origin,
    chosen === undefined ? undefined : idsOf(chosen),
  );
  if (isOk(asked)) return { key: "ACCESS_RULES_FORCE_SYNC_OK", data: [] };
  return { key: "ACCESS_RULES_FORCE_SYNC_ERROR", details: because(asked) };
});

// Both methods start a synchronisation, so even a GET has an effect here.
router.route("/workersManagment/workers/sync").get(sync).put(sync);

router.get(
  "/workersManagment/workers/build",
  route(EMPLOYEE_MANAGMENT, "ACCESS_RULES_BUILD_GET", "failures", async (request) => {
    const built = await builder(request).build();
    if (isOk(built)) return { key: "ACCESS_RULES_BUILD_OK", data: built };
    return { key: "ACCESS_RULES_BUILD_ERROR", details: because(built) };
  }),
);

/** Leading digits count. The screen asks for its first page from 1 on, and for the others as usual. */
function pageOf<Item>(items: readonly Item[], { start = "0", length = "10" }: Request["query"]): Item[] {
  const [first, quantity] = [start, length].map((text) => Number.parseInt(String(text), 10)) as [
    number,
    number,
  ];
  // A negative start would make `slice` count from the end of the list and could show the wrong
  // people.
  if (first < 0 && quantity > 0) throw new Error(`No page starts at [${first}]`);
  const offset = first === 1 ? 0 : first;
  // A length of 25 from 50 on takes the rows 50 to 74, if the limit allows as many. A negative
  // length counts as 0. If either number can't be read, the end becomes NaN, which `slice` takes
  // for 0, and the page is empty.
  return items.slice(offset, offset + Math.min(Math.max(quantity, 0), PAGE_LIMIT));
}

/**
 * Makes each row only when it is asked for. It can be gone through once.
 */
function* listedWorkers(workers: readonly WorkerAccess[]) {
  for (const worker of workers) yield listedWorker(worker);
}

function listedWorker({ props, accessRules }: WorkerAccess) {
  return { props, accessRules: Array.from(accessRules, ([id, rule]) => ({ id, ...rule })) };
}
