import { failure } from "../../../utils/response.ts";
import { isReportable, LONGEST_REPORT_IN_DAYS, type Period } from "../calendar.ts";
import { DEFAULT_LIMIT, DEFAULT_OFFSET, RATE_TYPE } from "../generalType.ts";
import { possiblePage } from "../helpers.ts";

/** What a timesheet can't do without. */
interface Scope extends Period {
  /** With 0 the report is about everybody. */
  sDepartmentId: number;
  /** Whether only the time in work zones counts. */
  workZoneFlag: boolean;
}

/** A list that is missing or empty leaves nothing out. */
interface Choices {
  includeSubDepartments?: boolean;
  groupByDepartments?: boolean;
  /** With false, removed people are left out. */
  deleteEmployeeFlag?: boolean;
  lunchTimeFlag?: boolean;
  sEmployeesId?: number[];
  sControllers?: number[];
  sEntitys?: number[];
  /** The keys of the days to show, the earliest first. */
  calendar?: number[];
  /** The rate as it was entered. */
  generalRate?: number | string;
}

export interface TimesheetParams extends Partial<Scope>, Choices {
  /** "all" asks for everybody at once. */
  offset?: number | "all";
  limit?: number;
  rateFlag?: number;
}

export interface TimesheetRequest extends Scope, Choices {
  page?: { offset: number; limit: number };
  rateFlag: number;
}

/** It throws its refusal. */
export function checkedRequest(params: TimesheetParams): TimesheetRequest {
  const { fromDate, toDate, sDepartmentId, workZoneFlag, ...optional } = params;
  const { offset = DEFAULT_OFFSET, limit = DEFAULT_LIMIT, ...choices } = optional;
  const calendar = choices.calendar?.length ? choices.calendar : undefined;
  if (
    fromDate === undefined ||
    toDate === undefined ||
    sDepartmentId === undefined ||
    workZoneFlag === undefined ||
    !isReportable({ fromDate, toDate }) ||
    (calendar && calendar.length > LONGEST_REPORT_IN_DAYS + 1)
  )
    throw failure("ERROR_INVALID_PARAMETER", "Wrong incoming data", params);
  return {
    rateFlag: RATE_TYPE.DISACTIVE,
    ...choices,
    fromDate,
    toDate,
    sDepartmentId,
    workZoneFlag,
    calendar,
    page: offset === "all" ? undefined : possiblePage(offset, limit),
  };
}
