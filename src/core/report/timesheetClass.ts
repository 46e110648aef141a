import { groupBy } from "../../utils/groupBy.ts";
import { attempt, type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { ModuleLog } from "../moduleLog.ts";
import { daysBetween } from "./calendar.ts";
import { RATE_TYPE } from "./generalType.ts";
import { readTimesheet, type TimesheetData } from "./timesheet/reads.ts";
import { checkedRequest, type TimesheetParams, type TimesheetRequest } from "./timesheet/request.ts";
import { type TimesheetRow, timesheetRows } from "./timesheet/rows.ts";
import {
  DayShiftClass,
  FlexitimeShiftClass,
  NightShiftClass,
  type ShiftClass,
  ShiftWithoutDepartmentsClass,
  type Work,
} from "./timesheet/shifts.ts";
import { TariffingClass } from "./timesheet/tariffingClass.ts";
import { withoutPasses } from "./timesheet/totals.ts";

export type { TimesheetParams, TimesheetRequest } from "./timesheet/request.ts";
export type { TimesheetRow } from "./timesheet/rows.ts";

/** What the browser gets. When there is nobody to tell about, it has the days alone. */
export interface TimesheetReport {
  /** The keys of the days, the latest first. */
  calendar: number[];
  employees?: TimesheetRow[];
  /** With the people on other pages. */
  recordsTotal?: number;
}

export interface Timesheet {
  request: TimesheetRequest;
  report: TimesheetReport;
}

const log = new ModuleLog("TIMESHEET_CLASS");

/** When people came and left, how long they worked, and what it pays. */
export class TimesheetClass {
  async make(params: TimesheetParams): Promise<BasicResponse<Timesheet>> {
    const made = await attempt(async () => {
      const request = checkedRequest(params);
      const { calendar, fromDate, toDate } = request;
      const report: TimesheetReport = { calendar: (calendar ?? daysBetween(fromDate, toDate)).toReversed() };
      const data = await readTimesheet(request);
      if (data) {
        const works = await this.price(await this.workOut(data, request), data, request);
        report.employees = await timesheetRows(data, works, request);
        report.recordsTotal = data.recordsTotal;
      }
      return ok("Calculation data for report done successfully", { request, report });
    });
    log.outcome("MAKE", made, "report");
    return made;
  }

  /** Department by department. One that can't be worked out is left out. */
  private async workOut(data: TimesheetData, request: TimesheetRequest): Promise<Map<number, Work>> {
    const works = new Map<number, Work>();
    const groups = groupBy(data.people, ({ department }) => department?.id);
    for (const [departmentId, people] of groups) {
      const worked = await attempt(async () => {
        const shift = data.hasRecords && shiftOf(departmentId, data, request);
        const present = people.filter(({ passes }) => passes.size > 0);
        return shift && present.length > 0 ? shift.make(present) : ok("Nobody passed a door", new Map());
      });
      if (!isOk(worked)) {
        const details = `   MESSAGE:  DEPARTMENT ID: [${departmentId ?? "-"}] ${worked}`;
        log.console("GENERAL_DATA_PROCESSING", "GENERAL_DATA_PROCESSING_WARN", details);
        continue;
      }
      for (const { id } of people)
        works.set(id, worked.data.get(id) ?? { days: new Map(), ...withoutPasses });
    }
    return works;
  }

  /** Without a usable rate the report goes on without pay. */
  private async price(
    works: Map<number, Work>,
    { people, zoneRates }: TimesheetData,
    { rateFlag, generalRate }: TimesheetRequest,
  ): Promise<Map<number, Work>> {
    if (rateFlag === RATE_TYPE.DISACTIVE) return works;
    const personalRates = new Map(people.map(({ id, personalRate }) => [id, personalRate]));
    const paid = await new TariffingClass().make(works, { rateFlag, generalRate, personalRates, zoneRates });
    if (isOk(paid)) return paid.data;
    log.console("RATE_PROCESSING_FLOW", "RATE_PROCESSING_FLOW_WARN", `   MESSAGE:  ${paid}`);
    return works;
  }
}

/** By the hours of the department. It throws when they can't be any. */
function shiftOf(
  departmentId: number | undefined,
  { departments }: TimesheetData,
  { lunchTimeFlag, workZoneFlag }: TimesheetRequest,
): ShiftClass {
  if (departmentId === undefined) return new ShiftWithoutDepartmentsClass();
  const { isFlexitime, schedule } = departments.get(departmentId) ?? {};
  if (isFlexitime) return new FlexitimeShiftClass();
  if (!schedule) throw new Error("The department has no working hours");
  const withLunch = lunchTimeFlag === true && !workZoneFlag;
  if (schedule.dayStartTime < schedule.dayEndTime) return new DayShiftClass(schedule, withLunch);
  if (schedule.dayStartTime > schedule.dayEndTime) return new NightShiftClass(schedule, withLunch);
  throw failure("ERROR_INVALID_PARAMETER", "Some problem with deprtment schedule. Please check settings");
}
