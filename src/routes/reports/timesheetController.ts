/*
 * Serves the timesheet of a department as pages for the screen and as a workbook for everybody in
 * it. Both routes go through `choicesOf`, which checks path and choices, renames them for the
 * report and lets `ratesOf` settle the pay. The screen sends its choices in a body, the workbook
 * in a query where values are texts, so the fields accept both forms. The routes differ in their
 * refusals, in paging and in how the rate is passed on.
 */
import type { Request } from "express";
import { ModuleLog } from "../../core/moduleLog.ts";
import { RATE_TYPE, REPORT_TYPE } from "../../core/report/generalType.ts";
import { anything, optional, orNull, recordOf, whole } from "../frame/fields.ts";
import { type Answer, route } from "../frame/route.ts";
import { createRouter } from "../frame/router.ts";
import { refusal, reportAnswer, workbookAnswer } from "./answers.ts";
import { choice, isFalse, isTrue, period } from "./choices.ts";

export type { TimesheetReport } from "../../core/report/timesheet/timesheetWrapperClass.ts";

const log = new ModuleLog("REPORTS");

export const router = createRouter();

const keys = {
  OK: "REPORTS_TIMESHEET_GET_OK",
  ERROR: "REPORTS_TIMESHEET_GET_ERROR",
  ERROR_INVALID_PARAMETER: "REPORTS_TIMESHEET_GET_ERROR_INVALID_PARAMETER",
  ERROR_NOT_FOUND: "REPORTS_TIMESHEET_GET_ERROR_NOT_FOUND",
  UNEXPTED_ERROR: "REPORTS_TIMESHEET_GET_ERROR_UNEXPTED",
} as const;

/** The screen shows the timesheet page by page. */
router.post(
  "/reports/timesheet/department/:idDepartment/from/:fromDate/to/:toDate",
  route("REPORTS", "REPORTS_TIMESHEET", "failures", (request) => {
    const refused = refusal(keys.ERROR_INVALID_PARAMETER, "Wrong incoming data");
    // A null offset or limit is allowed and means the same as a missing one, so both become
    // undefined below.
    const { offset, limit } = recordOf(request.body, page, refused);
    const { generalRate, ...choices } = choicesOf(request, request.body, refused);
    // `||` also drops a rate of 0, so the report is then made without pay. The offset and the
    // limit use `??`, which keeps 0: a limit of 0 is a real limit.
    const prms = {
      ...choices,
      offset: offset ?? undefined,
      limit: limit ?? undefined,
      generalRate: generalRate || undefined,
    };
    return reportAnswer({ type: REPORT_TYPE.TIMESHEET, prms }, keys);
  }),
);

/** The workbook has everybody. */
router.get(
  "/reports/xlsx/timesheet/department/:idDepartment/from/:fromDate/to/:toDate",
  route("REPORTS", "REPORTS_TIMESHEET_XLSX", "failures", (request) => {
    const refused = refusal("REPORTS_TIMESHEET_GET_ERROR_INVALID_DATA");
    const { generalRate, ...choices } = choicesOf(request, request.query, refused);
    // "all" takes the place of the paging. The rate goes on as text with two decimals, 1234.5 as
    // "1234.50", and stays undefined if there is none.
    const prms = { ...choices, offset: "all" as const, generalRate: generalRate?.toFixed(2) };
    const outcomes = { OK: keys.OK, failed: "REPORTS_TIMESHEET_GET_ERROR_EXPORT_DATA" } as const;
    return workbookAnswer(request, { type: REPORT_TYPE.TIMESHEET, prms }, outcomes);
  }),
);

const place = { idDepartment: whole, ...period };
const page = { offset: optional(orNull(whole)), limit: optional(orNull(whole)) };

const choices = {
  // Three outcomes: true, false, or undefined for anything else, which makes `recordOf` refuse the
  // request. With `isTrue` alone, a missing or misspelt zone would silently count as false.
  zone: (sent: unknown) => (isTrue(sent) || isFalse(sent) ? isTrue(sent) : undefined),
  includeSubDepartments: isTrue,
  groupByDepartments: isTrue,
  lunchTime: isTrue,
  // The default is reversed here: deleted persons are included unless the value is false or
  // "false", so leaving the field out includes them.
  includeDelPersons: (sent: unknown) => !isFalse(sent),
  selectedPersons: choice,
  selectedCntrlrs: choice,
  selectedEntitys: choice,
  calendar: choice,
  rateFlag: anything,
  generalRate: anything,
};

/**
 * The path is read before the choices, and either can end the request with the caller's `refused`,
 * since each route has a key of its own for that.
 */
function choicesOf({ params }: Request, sent: unknown, refused: Answer) {
  const { idDepartment, fromDate, toDate } = recordOf(params, place, refused);
  const chosen = recordOf(sent, choices, refused);
  return {
    fromDate,
    toDate,
    sDepartmentId: idDepartment,
    includeSubDepartments: chosen.includeSubDepartments,
    groupByDepartments: chosen.groupByDepartments,
    deleteEmployeeFlag: chosen.includeDelPersons,
    sEmployeesId: chosen.selectedPersons,
    sControllers: chosen.selectedCntrlrs,
    sEntitys: chosen.selectedEntitys,
    calendar: chosen.calendar,
    workZoneFlag: chosen.zone,
    lunchTimeFlag: chosen.lunchTime,
    ...ratesOf(chosen.rateFlag, chosen.generalRate),
  };
}

/** What is wrong with the rates is only logged: the report goes on without pay. */
function ratesOf(sentFlag: unknown, sentRate: unknown): { rateFlag: number; generalRate?: number } {
  // What isn't a number becomes NaN. Comparisons with NaN are false, so the next line counts it as
  // unknown, and the pay is switched off.
  const rateFlag = Number.parseInt(String(sentFlag), 10);
  const isKnown = rateFlag <= RATE_TYPE.ENTITYS;
  // The sent rate matters only for the general kind and is ignored otherwise. Commas and spaces
  // are taken for separators of thousands: "1,234.50" becomes 1234.5.
  const generalRate =
    rateFlag === RATE_TYPE.GENERAL ? Number(String(sentRate ?? "").replaceAll(/[,\s]/g, "")) : undefined;
  // A negative rate fails here, and so does text that is no number, because NaN isn't at least 0.
  // No rate at all is fine.
  const isUsable = generalRate === undefined || generalRate >= 0;
  if (!isKnown || !isUsable) log.report("REPORTS_TIMESHEET", "GET_RATE_PARAMS_ERROR");
  // The flag and the rate are judged separately: a bad rate is dropped while the known flag stays.
  return {
    rateFlag: isKnown ? rateFlag : RATE_TYPE.DISACTIVE,
    generalRate: isUsable ? generalRate : undefined,
  };
}
