import { failure } from "../../../utils/response.ts";
import { DEFAULT_LIMIT, DEFAULT_OFFSET, RATE_TYPE } from "../generalType.ts";
import { MILLISECONDS_IN_DAY } from "../helpers.ts";

/** What a timesheet can't do without. */
interface Scope {
  /** Door times. */
  fromDate: number;
  toDate: number;
  /** 0 for everybody. */
  sDepartmentId: number;
  /** Whether only the time in work zones counts. */
  workZoneFlag: boolean;
}

/** A list that is missing or empty leaves nothing out. */
interface Choices {
  includeSubDepartments?: boolean;
  groupByDepartments?: boolean;
  /** With false, without removed people. */
  deleteEmployeeFlag?: boolean;
  lunchTimeFlag?: boolean;
  sEmployeesId?: number[];
  sControllers?: number[];
  sEntitys?: number[];
  /** The keys of the days to show, the earliest first. */
  calendar?: number[];
  /** As it was entered. */
  generalRate?: number | string;
}

export interface TimesheetParams extends Partial<Scope>, Choices {
  /** "all" for everybody at once. */
  offset?: number | "all";
  limit?: number;
  rateFlag?: number;
}

export interface TimesheetRequest extends Scope, Choices {
  page?: { offset: number; limit: number };
  rateFlag: number;
}

/** Reports are worked out day by day: one over all time would stop the server. */
const LONGEST_REPORT_IN_DAYS = 3660;

/** The people of one reply, which is made into text in one go. */
const LONGEST_PAGE = 1000;

/** The furthest that a date can be from 1970. */
const LATEST_DATE = 100_000_000 * MILLISECONDS_IN_DAY;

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
    Math.max(Math.abs(fromDate), Math.abs(toDate)) > LATEST_DATE ||
    Math.abs(toDate - fromDate) > LONGEST_REPORT_IN_DAYS * MILLISECONDS_IN_DAY ||
    (calendar && calendar.length > LONGEST_REPORT_IN_DAYS + 1)
  )
    throw failure("ERROR_INVALID_PARAMETER", "Wrong incoming data", params);
  return {
    rateFlag: RATE_TYPE.DISACTIVE,
    ...choices,
    ...{ fromDate, toDate, sDepartmentId, workZoneFlag, calendar },
    page: offset === "all" ? undefined : pageOf(offset, limit),
  };
}

function pageOf(offset: number, limit: number): { offset: number; limit: number } {
  return { offset: Math.max(offset, 0), limit: Math.min(Math.max(limit, 0), LONGEST_PAGE) };
}
