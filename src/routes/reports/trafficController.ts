/*
 * Answers requests for the traffic of a period, either as report data or as a workbook. Both
 * routes read the period from the path, build the parameters of the same report type and leave the
 * work to reportAnswer or workbookAnswer. They differ in paging and in the message keys for bad
 * input and failure.
 */
import { REPORT_TYPE } from "../../core/report/generalType.ts";
import { optional, recordOf, text } from "../frame/fields.ts";
import { route } from "../frame/route.ts";
import { createRouter } from "../frame/router.ts";
import { refusal, reportAnswer, workbookAnswer } from "./answers.ts";
import { period } from "./choices.ts";

export type { TrafficReport } from "../../core/report/trafficClass.ts";

export const router = createRouter();

/**
 * The const assertion keeps the literal types, so each value can stand where a particular message
 * key is expected.
 */
const keys = {
  OK: "REPORTS_TRAFFIC_GET_OK",
  ERROR: "REPORTS_TRAFFIC_GET_ERROR",
  ERROR_INVALID_PARAMETER: "REPORTS_TRAFFIC_GET_ERROR_INVALID_PARAMETER",
  ERROR_NOT_FOUND: "REPORTS_TRAFFIC_GET_ERROR_NOT_FOUND",
  UNEXPTED_ERROR: "REPORTS_TRAFFIC_GET_ERROR_UNEXPTED",
} as const;

/** The screen gets it page by page. */
router.get(
  "/reports/traffic/from/:fromDate/to/:toDate",
  route("REPORTS", "REPORTS_TRAFFIC", "failures", ({ params, query }) => {
    const refused = refusal(keys.ERROR_INVALID_PARAMETER);
    const { offset, limit } = recordOf(query, { offset: text, limit: optional(text) }, refused);
    // For example, offset=2&limit=x becomes offset 2 and limit 0, an empty page, while a missing
    // limit stays undefined and sets no bound. An unreadable offset goes on as NaN and is not
    // refused here.
    const prms = {
      ...recordOf(params, period, refused),
      offset: offset === "all" ? ("all" as const) : Number.parseInt(offset, 10),
      limit: limit === undefined ? undefined : Number.parseInt(limit, 10) || 0,
    };
    return reportAnswer({ type: REPORT_TYPE.TRAFFIC, prms }, keys);
  }),
);

/** A workbook has all zones. */
router.get(
  "/reports/xlsx/traffic/from/:fromDate/to/:toDate",
  route("REPORTS", "REPORTS_TRAFFIC_XLSX", "failures", (request) => {
    const span = recordOf(request.params, period, refusal("REPORTS_TRAFFIC_GET_ERROR_INVALID_DATA"));
    const outcomes = { OK: keys.OK, failed: "REPORTS_TRAFFIC_GET_ERROR_EXPORT_DATA" } as const;
    const prms = { ...span, offset: "all" as const };
    return workbookAnswer(request, { type: REPORT_TYPE.TRAFFIC, prms }, outcomes);
  }),
);
