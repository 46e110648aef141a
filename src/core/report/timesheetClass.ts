import type { Models } from "../../models/registry.ts";
import { groupBy } from "../../utils/groupBy.ts";
import { attempt, type BasicResponse, failure, isOk, ok, unwrap } from "../../utils/response.ts";
import { ModuleLog } from "../moduleLog.ts";
import { daysBetween } from "./calendar.ts";
import { RATE_TYPE } from "./generalType.ts";
import { type TimesheetData, TimesheetReader } from "./timesheet/reader.ts";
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

export interface Timesheet {
  request: TimesheetRequest;
  /** The keys of the days, the latest first. */
  calendar: number[];
  /** The number includes the people on other pages. */
  recordsTotal: number;
  /** Each part is worked out when it is taken: everybody at once would fill the memory. */
  parts: AsyncIterable<TimesheetRow[]>;
}

/** People times days that are worked out at once: while their passes are looked for, other reads wait. A page is always one part. */
const LARGEST_PART = 10_000;

const log = new ModuleLog("TIMESHEET_CLASS");

/** Finds out when people came and left, how long they worked, and what it pays. */
export class TimesheetClass {
  /** Each department has one, so that its people are measured alike, and what is wrong with its hours is told once. */
  private readonly shifts = new Map<number | undefined, ShiftClass>();
  private readonly tariffing = new TariffingClass();

  constructor(private readonly models: Models) {}

  async make(params: TimesheetParams): Promise<BasicResponse<Timesheet>> {
    const made = await attempt(async () => {
      const request = checkedRequest(params);
      const { calendar, fromDate, toDate } = request;
      const days = calendar ?? daysBetween(fromDate, toDate);
      const { ids, recordsTotal } = unwrap(
        await this.models.Employee.readIdsReport({ ...request, ...request.page }),
      );
      const size = request.page ? ids.length : Math.ceil(LARGEST_PART / Math.max(days.length, 1));
      const parts = this.parts(ids, size, request);
      return ok("The people of the report are known", {
        request,
        calendar: days.toReversed(),
        recordsTotal,
        parts,
      });
    });
    log.outcome("MAKE", made, "report");
    return made;
  }

  private async *parts(
    ids: readonly number[],
    size: number,
    request: TimesheetRequest,
  ): AsyncGenerator<TimesheetRow[]> {
    const reader = new TimesheetReader(this.models, request);
    const isEmpty = !(await reader.hasRecords(ids));
    for (let start = 0; start < ids.length; start += size) {
      const data = await reader.read(ids.slice(start, start + size));
      const works = await this.price(await this.workOut(data, request, isEmpty), data, request);
      yield await timesheetRows(data, works, request);
    }
  }

  /** A department that can't be worked out is left out. */
  private async workOut(
    data: TimesheetData,
    request: TimesheetRequest,
    isEmpty: boolean,
  ): Promise<Map<number, Work>> {
    const works = new Map<number, Work>();
    const groups = groupBy(data.people, ({ department }) => department?.id);
    for (const [departmentId, people] of groups) {
      const worked = await attempt(async () => {
        const shift = isEmpty ? undefined : this.shiftOf(departmentId, data, request);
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

  private shiftOf(id: number | undefined, data: TimesheetData, request: TimesheetRequest): ShiftClass {
    const shift = this.shifts.get(id) ?? shiftOf(id, data, request);
    this.shifts.set(id, shift);
    return shift;
  }

  /** Without a usable rate the report goes on without pay. */
  private async price(
    works: Map<number, Work>,
    { people, zoneRates }: TimesheetData,
    { rateFlag, generalRate }: TimesheetRequest,
  ): Promise<Map<number, Work>> {
    if (rateFlag === RATE_TYPE.DISACTIVE) return works;
    const personalRates = new Map(people.map(({ id, personalRate }) => [id, personalRate]));
    const paid = await this.tariffing.make(works, { rateFlag, generalRate, personalRates, zoneRates });
    if (isOk(paid)) return paid.data;
    log.console("RATE_PROCESSING_FLOW", "RATE_PROCESSING_FLOW_WARN", `   MESSAGE:  ${paid}`);
    return works;
  }
}

/** Measures by the hours of the department. It throws when they can't be any. */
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
