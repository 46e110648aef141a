/*
 * Serves the journal of movements in two forms: a page for the table on the screen and a workbook
 * with the whole result. Both routes read the same filter and period and request the same type of
 * report. They differ in where the filter comes from, the query or a cookie, and in paging and
 * order, which the workbook doesn't pass on.
 */
import type { Request } from "express";
import { LONGEST_PAGE, REPORT_TYPE } from "../../core/report/generalType.ts";
import { possiblePage } from "../../core/report/helpers.ts";
import { attempt, isOk, ok } from "../../utils/response.ts";
import { accessColumns } from "../controllerEvents.ts";
import { orElse, recordOf, whole } from "../frame/fields.ts";
import { cookieOf, strictTableRequest } from "../frame/read.ts";
import { route } from "../frame/route.ts";
import { createRouter } from "../frame/router.ts";
import { refusal, reportAnswer, resultAnswer, workbookAnswer } from "./answers.ts";
import { choice, isTrue, period } from "./choices.ts";

export type { AccessJournalRow } from "../../models/accessGateWay.ts";

export const router = createRouter();

const keys = {
  OK: "REPORTS_MOVEMENTS_GET_OK",
  ERROR: "REPORTS_MOVEMENTS_GET_ERROR",
  ERROR_INVALID_PARAMETER: "REPORTS_MOVEMENTS_ERROR_INVALID_PARAMETER",
  ERROR_NOT_FOUND: "REPORTS_MOVEMENTS_GET_ERROR_NOT_FOUND",
  UNEXPTED_ERROR: "REPORTS_MOVEMENTS_GET_ERROR_UNEXPTED",
} as const;

/**
 * Used twice: for a filter that can't be read and for a workbook that can't be made.
 */
const failed = "REPORTS_MOVEMENTS_GET_ERROR_EXPORT_DATA";

/** The browser fills its table page by page. */
router.get(
  "/reports/movements/from/:fromDate/to/:toDate",
  route("REPORTS", "REPORTS_GET_MOVEMENTS", "failures", async ({ params, query }) => {
    const refused = refusal(keys.ERROR_INVALID_PARAMETER);
    const { start, length } = recordOf(query, page, refused);
    // An unknown column makes this fail. `attempt` turns that into a result, which goes out under
    // this report's own keys.
    const table = await attempt(async () => ok("OK", strictTableRequest(query, accessColumns)));
    if (!isOk(table)) return resultAnswer(table, keys);
    const { order } = table.data;
    // Without a chosen order the field is undefined, and the journal comes with the newest first.
    // `possiblePage` makes the paging usable: a start of -5 becomes the first row.
    const prms = {
      ...recordOf(params, period, refused),
      ...recordOf(query, filter, refused),
      ...possiblePage(start, length),
      order: order.length > 0 ? order : undefined,
    };
    return reportAnswer({ type: REPORT_TYPE.MOVEMENT, prms }, keys);
  }),
);

/** The workbook has all rows. */
router.get(
  "/reports/xlsx/movements/from/:fromDate/to/:toDate",
  route("REPORTS", "REPORTS_MOVEMENTS_XLSX", "failures", (request) => {
    // Read before the period, so if both are bad the answer is the one about the filter.
    const chosen = filterOf(request);
    const span = recordOf(request.params, period, refusal("REPORTS_MOVEMENTS_ERROR_INVALID_DATA"));
    const prms = { ...span, ...chosen };
    return workbookAnswer(request, { type: REPORT_TYPE.MOVEMENT, prms }, { OK: keys.OK, failed });
  }),
);

/**
 * `start` is required, while a missing length means the longest page.
 */
const page = { start: whole, length: orElse(whole, LONGEST_PAGE) };

/**
 * Names that aren't listed here are ignored. Undefined stands for no restriction, and a list with
 * something other than ids is refused.
 */
const filter = {
  departmentId: orElse(whole, undefined),
  includeSubDepartments: isTrue,
  selectedPersons: choice,
  selectedEventsTypes: choice,
};

/** A cookie brings it, because it can be too long for a path. */
function filterOf(request: Request) {
  // Stays undefined if the cookie is missing or holds no JSON. `recordOf` refuses that, so a lost
  // filter doesn't turn into a workbook of everything. An empty object, in contrast, is a valid
  // filter without restrictions.
  let sent: unknown;
  try {
    sent = JSON.parse(cookieOf(request, "userData") ?? "");
  } catch {}
  return recordOf(sent, filter, refusal(failed, "The filter can't be read"));
}
