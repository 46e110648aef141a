/*
 * Serves two journals: the raw events of one controller, which can be read, cleared and trimmed,
 * and the record of who went where, which can be counted and read. Lists go through pageAnswer,
 * which is given a reader, the key for success and a function for failure. Deletions go through
 * answerTo, which picks the answer by the status of the result. The access journal is split in
 * two: one route counts the table, and the other takes that count back from the query with each
 * page.
 */
import { ModuleLog } from "../core/moduleLog.ts";
import type { ControllerEventRow } from "../models/controllerEvent.ts";
import { models } from "../models/index.ts";
import { naturalNumber } from "../utils/numbers.ts";
import { isOk } from "../utils/response.ts";
import type { Json } from "./frame/json.ts";
import { pageAnswer } from "./frame/list.ts";
import { deviceTableRequest, idsOf, sameColumns } from "./frame/read.ts";
import { answerTo, labelled, reasonOf, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

const CONTROLLER_ROUTE = "CONTROLLER_ROUTE";

/**
 * For entries besides the one that route writes for a request.
 */
const log = new ModuleLog(CONTROLLER_ROUTE);

export type { AccessJournalRow } from "../models/accessGateWay.ts";
export type StoredEvent = Json<ControllerEventRow>;

export const router = createRouter();

/* The journal of one controller, as it was read. */

const rawColumns = sameColumns("time", "type", "direction", "code");

// Sorting is limited to rawColumns, whose names are the same on the page and in the model.
router.get(
  "/controller/:id/events",
  route(CONTROLLER_ROUTE, "CONTROLLER_EVENT", "exceptions", ({ params, query }) =>
    pageAnswer(deviceTableRequest(query, rawColumns), {
      // An id such as "abc" becomes undefined, and the model answers that with a failure, not with
      // the events of another controller.
      read: (page) => models.ControllerEvent.readAllEvents(naturalNumber(params.id), page),
      found: "CONTROLLER_PULL_EVENT_OK",
      // The data goes along with the error, so the table gets an empty page of the usual shape.
      failed: (read, data) => ({
        key: "CONTROLLER_PULL_EVENT_ERROR",
        details: labelled({ MESSAGE: read.message }),
        data,
      }),
      range: query,
    }),
  ),
);

router.delete(
  "/controller/:id/events",
  route(
    CONTROLLER_ROUTE,
    "CONTROLLER_EVENT_DELETE",
    { journal: "always", console: "always" },
    async ({ params }) => {
      const id = naturalNumber(params.id);
      // Ends here, before anything is looked up or deleted.
      if (id === undefined) return { key: "CONTROLLER_ERROR_WRONG_ID" };
      const controller = await models.Controller.getProps(id);
      // The serial number is noted before the events go. A controller that isn't found doesn't
      // stop the deletion; there is just no such entry.
      if (isOk(controller)) {
        const found = labelled({ "CONTROLLER S/N": controller.data.serial });
        log.report("CONTROLLER_EVENT_DELETE", "CONTROLLER_PROPS_GET_OK", found);
      }
      const deleted = await models.ControllerEvent.deleteAllEvents(id);
      const { STATUS, MESSAGE } = reasonOf(deleted);
      // Having had nothing to delete is told apart from a real failure, and only the latter notes
      // the status as well.
      return answerTo(
        deleted,
        {
          OK: ["CONTROLLER_DELETE_EVENT_OK", labelled({ "CONTROLLER ID": id })],
          ERROR_NOT_FOUND: [
            "CONTROLLER_DELETE_EVENT_ERROR_NOT_FOUND",
            labelled({ "CONTROLLER ID": id, MESSAGE }),
          ],
        },
        ["CONTROLLER_DELETE_EVENT_ERROR", labelled({ "CONTROLLER ID": id, STATUS, MESSAGE })],
      );
    },
  ),
);

router.get(
  "/controllers/events/rotate",
  route(
    CONTROLLER_ROUTE,
    "CONTROLLERS_EVENTS_ROTATE",
    { journal: "always", console: "failures" },
    async () => {
      const trimmed = await models.ControllerEvent.deleteForRotation();
      const details = labelled({ MESSAGE: trimmed.message });
      const done = ["CONTROLLERS_EVENTS_ROTATE_OK", details] as const;
      // Finding nothing to trim is as good as having trimmed, so both statuses share one answer.
      const answer = answerTo(trimmed, { OK: done, ERROR_NOT_FOUND: done }, ["DEFAULT_MESSAGE", details]);
      // With null the answer has no data field at all.
      return { ...answer, data: null };
    },
  ),
);

/* Who went where. */

const failuresEverywhere = { journal: "failures", console: "failures" } as const;

/** The whole table is counted once when a screen opens, and not with each of its pages. */
router.get(
  "/controllers/events",
  route(CONTROLLER_ROUTE, "CONTROLLERS_EVENTS_COUNT", failuresEverywhere, async () => {
    // Hidden records are counted too, so this may be more than the pages ever show.
    const counted = await models.AccessGateWayEvent.eventsCount();
    if (isOk(counted)) return { key: "CONTROLLERS_EVENTS_GET_OK", data: counted.data };
    return { key: "DEFAULT_MESSAGE", details: labelled({ MESSAGE: counted.message }) };
  }),
);

/**
 * From the names of the page's columns to paths in the model and its joined tables. Two are easily
 * confused: typeEvent sorts by direction, and event sorts by type.
 */
export const accessColumns = new Map([
  ["time", "time"],
  ["controller", "Controller.name"],
  ["typeEvent", "direction"],
  ["identifier", "number"],
  ["department", "Department.name"],
  ["employeeFullName", "Employee.fullName"],
  ["event", "type"],
  ["entity", "Entity.name"],
  ["entityOutsideName", "PassPoint.EntityOutside.name"],
  ["entityInsideName", "PassPoint.EntityInside.name"],
]);

router.get(
  "/controllers/event",
  route(CONTROLLER_ROUTE, "CONTROLLERS_EVENTS_LIST", failuresEverywhere, ({ query }) => {
    // recordsTotal is the count that /controllers/events gave; it comes back with each page, so
    // the table needn't be counted again.
    const { fromDate, toDate, selectedPersons, selectedEventsTypes, recordsTotal } = query;
    // A missing list and an empty one differ: undefined doesn't filter, while "selectedPersons="
    // chooses nobody and finds nothing. Calling idsOf without the check would blur that.
    const where = {
      fromDate: naturalNumber(fromDate),
      toDate: naturalNumber(toDate),
      selectedPersons: selectedPersons === undefined ? undefined : idsOf(selectedPersons),
      selectedEventsTypes: selectedEventsTypes === undefined ? undefined : idsOf(selectedEventsTypes),
    };
    return pageAnswer(deviceTableRequest(query, accessColumns), {
      // The search text is taken out of the page and not used: this journal is narrowed by where
      // alone.
      read: ({ whereLike, ...page }) =>
        models.AccessGateWayEvent.events({ ...page, where, recordsTotal }, true),
      found: "CONTROLLERS_EVENTS_GET_OK",
      failed: (read) => ({ key: "DEFAULT_MESSAGE", details: labelled({ MESSAGE: read.message }) }),
      range: query,
    });
  }),
);
