/*
 * Answers how far the writes of all cards to the controllers have got, and serves the history of
 * those writes as a table page or as a workbook. Status comes from the controller objects in the
 * pool, while the times of the last successes and the history come from the sync log in the
 * database. The routes for one controller share a lookup that answers 404 when the pool doesn't
 * have it. The history and its export read the id of the path in the same way, with "all" for
 * every controller.
 */
import type { Request } from "express";
import type { Controller } from "../core/controllerClass.ts";
import { ReportLanguage } from "../core/report/reportLanguage.ts";
import type { SyncLogRecord } from "../models/controllerSyncLog.ts";
import { models } from "../models/index.ts";
import { localTimeInName } from "../utils/localTime.ts";
import { Log } from "../utils/logger.ts";
import { naturalNumber } from "../utils/numbers.ts";
import { attempt, type BasicResponse, failure, isOk, ok, unwrap } from "../utils/response.ts";
import { deviceManager } from "./devices/deviceManager.ts";
import { syncLogWorkbook } from "./devices/syncLogExport.ts";
import type { Json } from "./frame/json.ts";
import { pageAnswer } from "./frame/list.ts";
import { idOf, PAGE_LIMIT, tableRequest } from "./frame/read.ts";
import { type Answer, answerTo, labelled, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

const CONTROLLER_ROUTE = "CONTROLLER_ROUTE";
const WORKBOOK = "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet";

const log = new Log(CONTROLLER_ROUTE, process.env.CONTROLLER_ROUTE_LOG_LEVEL);

/**
 * Derived from what the functions below return, so a field added to or dropped from an answer
 * changes the types of the page with it.
 */
export type SyncProcess = Json<ReturnType<typeof processOf>>;
export type SyncStatus = Json<Awaited<ReturnType<typeof syncStatuses>>[number]>;
export type SyncHistoryRow = Json<SyncLogRecord>;

export const router = createRouter();

/* How far the writes of all cards have got. Open pages ask several times a second, so nothing is read or logged. */

const failures = { journal: "failures", console: "failures" } as const;

// Stands before the route with :id, as routes are tried in the order they are registered and the
// other one would take "all" for an id.
router.get(
  "/controller/all/sync/status",
  route(CONTROLLER_ROUTE, "CONTROLLER_SYNC_STATUS_GET", failures, async (request) => ({
    key: "CONTROLLERS_SYNC_STATUS_OK",
    data: await syncStatuses(request),
  })),
);

router.get(
  "/controller/:id/sync/status",
  route(CONTROLLER_ROUTE, "CONTROLLER_SYNC_STATUS_GET", failures, (request) =>
    onPooled(request, (controller) => ({
      key: "CONTROLLER_SYNC_STATUS_OK",
      data: { id: controller.props.id, process: processOf(controller) },
    })),
  ),
);

// Also has to come before its :id twin. One controller in progress is enough for true, and an
// empty pool gives false.
router.get(
  "/controller/all/sync/status/busy",
  route(CONTROLLER_ROUTE, "CONTROLLER_BUSY_SYNC", failures, (request) => ({
    key: "CONTROLLERS_PULL_SYNC_BUSY_OK",
    data: { busy: [...deviceManager(request).converter.controllers()].some(isBusy) },
  })),
);

// The lookup also finds controllers outside the system. For those busy is false whatever their
// process says, so a page doesn't wait for them.
router.get(
  "/controller/:id/sync/status/busy",
  route(CONTROLLER_ROUTE, "CONTROLLER_BUSY_SYNC", failures, (request) =>
    onPooled(request, (controller) => ({
      key: "CONTROLLER_PULL_SYNC_BUSY_OK",
      details: labelled({ "CONTROLLER ID": controller.props.id }),
      data: { busy: controller.props.inSystem && isBusy(controller) },
    })),
  ),
);

/** Begins with the controller of the path, in whatever list it stands. */
function onPooled(request: Request, work: (controller: Controller) => Answer): Answer {
  const { id } = request.params;
  // The id is parsed for the lookup alone. The 404 below returns the text of the path, so a
  // request for 77 gets "77" back.
  const controller = deviceManager(request).converter.getController(idOf(id));
  if (controller) return work(controller);
  return { key: "CONTROLLER_ERROR_NOT_FOUND", details: labelled({ "CONTROLLER ID": id }), data: { id } };
}

async function syncStatuses(request: Request) {
  // A failed read of the log comes back as a value and doesn't throw, so the statuses held in
  // memory are still answered.
  const last = await attempt(async () => ok("Read", await models.ControllerSyncLog.getLastSuccessMap()));
  // The page goes on without the times of the last writes.
  if (!isOk(last)) log.error(last);
  // A failed read gives false and a controller without a success gives undefined. Both end as
  // null, so the page sees "never written" in either case, and only the log tells them apart.
  return Array.from(deviceManager(request).converter.controllers(), (controller) => ({
    id: controller.props.id,
    status: controller.status,
    process: processOf(controller),
    lastSync: (isOk(last) && last.data.get(controller.props.id)) || null,
  }));
}

/**
 * Builds a new object with copied stages, so the live process isn't changed when errors are
 * shortened. The process and each of its stages can hold an error of its own, and both kinds go
 * through the same cut.
 */
function processOf({ process }: Controller) {
  const { status, error, map } = process.syncIdentifiers;
  const stages = map.map((stage) => ({ ...stage, error: told(stage.error) }));
  return { syncIdentifiers: { status, error: told(error), map: stages } };
}

/** The page looks the message up. */
function told(error: BasicResponse | null) {
  // Null stays null. Of a failure with status ERROR_INVALID_HANDLE, message OVERHEAD_IDS_QTY and
  // an Error as data, only the status and the message are left.
  return error && { status: error.status, message: error.message };
}

function isBusy({ process }: Controller): boolean {
  return process.syncIdentifiers.status === "IN_PROGRESS";
}

/* The history of these writes, the newest first. */

router.get(
  "/controller/:id/sync/history",
  route(CONTROLLER_ROUTE, "CONTROLLER_SYNC_HISTORY_GET", "failures", ({ params, query }) => {
    // A query without these two gets the ten newest entries.
    const { start = "0", length = "10" } = query;
    // The length is capped here, but its lower bound isn't checked: 5 stays 5, a number above
    // PAGE_LIMIT becomes PAGE_LIMIT, and 0 goes on as 0 for the model to refuse. The offset is
    // handed over as text.
    const page = {
      limit: Math.min(Number.parseInt(String(length), 10), PAGE_LIMIT),
      offset: String(start),
      controllerId: controllerOf(params.id),
    };
    // The id is tested against undefined and not for being falsy, because null is valid here and
    // means the entries of all controllers.
    return pageAnswer(tableRequest(query, new Map()), {
      read: async () =>
        page.controllerId === undefined
          ? failure("ERROR_INVALID_PARAMETER", "Wrong controller id")
          : models.ControllerSyncLog.getPage(page),
      found: "CONTROLLER_SYNC_HISTORY_GET_OK",
      // Puts the table data beside the error key, so that the page gets an empty list with its
      // counts and not only a message.
      failed: (read, data) => ({
        ...answerTo(read, { ERROR_INVALID_PARAMETER: "CONTROLLER_SYNC_HISTORY_GET_ERROR_INVALID_DATA" }, [
          "CONTROLLER_SYNC_HISTORY_GET_ERROR",
          labelled({ MESSAGE: read.message }),
        ]),
        data,
      }),
    });
  }),
);

router.get(
  "/controller/:id/sync/history/export",
  route(CONTROLLER_ROUTE, "CONTROLLER_SYNC_HISTORY_EXPORT", "always", async ({ params, lang, user }) => {
    // Whatever fails inside, returned or thrown by unwrap, ends in one result, and the route turns
    // it into a single error key.
    const exported = await attempt(async () => {
      const controllerId = controllerOf(params.id);
      if (controllerId === undefined) return failure("ERROR_INVALID_PARAMETER", "Wrong controller id");
      // The language of the user comes first, then "ru", and the first one that is loaded wins. A
      // user without a language goes straight to "ru"; if neither is loaded, the export fails
      // before it reads any records.
      const language = [user?.lang, "ru"].find((code) => code && lang.has(code));
      if (!language) return failure("ERROR_NOT_FOUND", "Language files are not loaded");
      const records = unwrap(await models.ControllerSyncLog.getAll({ controllerId }));
      const bytes = await syncLogWorkbook(records, new ReportLanguage(lang, language));
      // The file is named after the serial in the first record. With no records, or none in the
      // first, the id stands in: controller 7 without history gives "sync-history-7-" and the
      // time.
      const subject = controllerId === null ? "all" : (records[0]?.controllerSerial ?? String(controllerId));
      return ok("Sync log export built", { bytes, file: fileName(subject), rows: records.length });
    });
    if (!isOk(exported))
      return { key: "EXPORT_DATA_ERROR", details: labelled({ MESSAGE: exported.message }) };
    const { bytes, file, rows } = exported.data;
    return {
      key: "EXPORT_DATA_OK",
      details: labelled({ FILE: file, ROWS: rows }),
      // Sends the bytes itself with the headers of a download, in place of the usual JSON answer.
      // The details above hold just the name and the number of rows.
      reply: (response) => {
        response.set({ "Content-Type": WORKBOOK, "Content-Disposition": `attachment; filename="${file}"` });
        response.send(bytes);
      },
    };
  }),
);

/** Null stands for all of them. */
function controllerOf(id: unknown): number | null | undefined {
  // Three outcomes that callers must keep apart: null for "all", a number for one controller,
  // undefined for an id that can't be read. A plain falsy check would refuse "all" as well.
  return id === "all" ? null : naturalNumber(id);
}

/** "sync-history-4682-2024-03-05_14-07-09.xlsx" */
function fileName(subject: string): string {
  // A run of characters other than ASCII letters, digits, underscore, dot and hyphen becomes one
  // hyphen, so "46/ 82" gives "46-82". This keeps quotes and line breaks of a serial out of the
  // Content-Disposition header, where the name stands in quotes.
  return `sync-history-${subject.replace(/[^\w.-]+/g, "-")}-${localTimeInName(Date.now())}.xlsx`;
}
