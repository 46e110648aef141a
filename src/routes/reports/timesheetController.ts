import { ModuleLog } from "../../core/moduleLog.ts";
import { DEFAULT_LIMIT, DEFAULT_OFFSET, RATE_TYPE, REPORT_TYPE } from "../../core/report/generalType.ts";
import { failure } from "../../utils/response.ts";
import {
  anything,
  type Field,
  flag,
  ids,
  listOf,
  optional,
  orNull,
  recordOf,
  whole,
} from "../frame/fields.ts";
import { because, route } from "../frame/route.ts";
import { createRouter } from "../frame/router.ts";
import { reportAnswer } from "./answers.ts";

export type { TimesheetReport } from "../../core/report/timesheetClass.ts";

const log = new ModuleLog("REPORTS");

export const router = createRouter();

const place = { idDepartment: whole, fromDate: whole, toDate: whole };

/* What isn't a list chooses nothing. */
const list: Field<number[] | undefined> = (sent) => (Array.isArray(sent) ? ids(sent) : undefined);
const zones: Field<number[] | undefined> = (sent) => (String(sent) === "all" ? undefined : list(sent));

const body = {
  offset: optional(orNull(whole)),
  limit: optional(orNull(whole)),
  includeSubDepartments: anything,
  groupByDepartments: anything,
  includeDelPersons: anything,
  selectedPersons: list,
  selectedCntrlrs: list,
  selectedEntitys: zones,
  calendar: (sent: unknown) => (Array.isArray(sent) ? listOf(whole)(sent) : undefined),
  zone: flag,
  lunchTime: anything,
  rateFlag: anything,
  generalRate: anything,
};

const keys = {
  OK: "REPORTS_TIMESHEET_GET_OK",
  ERROR: "REPORTS_TIMESHEET_GET_ERROR",
  ERROR_INVALID_PARAMETER: "REPORTS_TIMESHEET_GET_ERROR_INVALID_PARAMETER",
  ERROR_NOT_FOUND: "REPORTS_TIMESHEET_GET_ERROR_NOT_FOUND",
  UNEXPTED_ERROR: "REPORTS_TIMESHEET_GET_ERROR_UNEXPTED",
} as const;

const refusal = {
  key: keys.ERROR_INVALID_PARAMETER,
  details: because(failure("ERROR_INVALID_PARAMETER", "Wrong incoming data")),
};

router.post(
  "/reports/timesheet/department/:idDepartment/from/:fromDate/to/:toDate",
  route("REPORTS", "REPORTS_TIMESHEET", "failures", (request) => {
    const { idDepartment, fromDate, toDate } = recordOf(request.params, place, refusal);
    const sent = recordOf(request.body, body, refusal);
    const prms = {
      ...{ fromDate, toDate, sDepartmentId: idDepartment },
      offset: sent.offset ?? DEFAULT_OFFSET,
      limit: sent.limit ?? DEFAULT_LIMIT,
      includeSubDepartments: sent.includeSubDepartments === true,
      groupByDepartments: sent.groupByDepartments === true,
      deleteEmployeeFlag: sent.includeDelPersons !== false,
      sEmployeesId: sent.selectedPersons,
      sControllers: sent.selectedCntrlrs,
      sEntitys: sent.selectedEntitys,
      calendar: sent.calendar,
      workZoneFlag: sent.zone,
      lunchTimeFlag: sent.lunchTime === true,
      ...ratesOf("REPORTS_TIMESHEET", sent, (rate) => rate || undefined),
    };
    return reportAnswer({ type: REPORT_TYPE.TIMESHEET, prms }, keys);
  }),
);

/** What is wrong with the rates is only logged: the report goes on without them. */
function ratesOf<Rate>(
  subModule: string,
  { rateFlag, generalRate }: { rateFlag?: unknown; generalRate?: unknown },
  form: (rate: number) => Rate,
): { rateFlag: number; generalRate?: Rate } {
  const kind = Number.parseInt(String(rateFlag), 10);
  if (!(kind <= RATE_TYPE.ENTITYS)) {
    log.report(subModule, "GET_RATE_PARAMS_ERROR");
    return { rateFlag: RATE_TYPE.DISACTIVE };
  }
  if (kind !== RATE_TYPE.GENERAL) return { rateFlag: kind };
  const rate = Number(String(generalRate ?? "").replaceAll(/[,\s]/g, ""));
  if (rate >= 0) return { rateFlag: kind, generalRate: form(rate) };
  log.report(subModule, "GET_RATE_PARAMS_ERROR");
  return { rateFlag: kind };
}
