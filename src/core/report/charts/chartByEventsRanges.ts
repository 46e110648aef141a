/*
 * Draws for the people of one department the earliest and latest arrival and departure over a
 * period. All of them are read at once and the passes are sorted into a map per person and day;
 * each day then becomes a history, and the histories of a person become ranges. The schedule of
 * the one department decides for everybody whether the days are read as night work. The request
 * goes back within the chart.
 */
import type { Models } from "../../../models/registry.ts";
import { attempt, type BasicResponse, failure, found, isOk, ok } from "../../../utils/response.ts";
import { unhurried } from "../../../utils/unhurried.ts";
import { ModuleLog } from "../../moduleLog.ts";
import type { Period } from "../calendar.ts";
import { addPass, eachPass, type PassesByDay } from "../passes.ts";
import { createDateHistoryByEvents, createRangeByEvents, type PeriodRanges } from "./dayHistory.ts";
import { isByNight, type Schedule, scheduleOf } from "./schedule.ts";
import { workZoneList, type ZoneList } from "./zones.ts";

export interface RangesChartParams extends Period {
  idDepartment: number;
  /* Each of these is null when nothing is left out. */
  sEmployee: number[] | null;
  sEntitys: number[] | null;
  sControllers: number[] | null;
  /** Whether only work zones count. */
  workZoneFlag: boolean;
  includeDelPersons: boolean;
  /* Only the screen needs these. It can't do without the days. */
  calendar?: number[];
  utcOffset?: unknown;
}

/** An empty record stands for what wasn't found. */
export interface RangesChart {
  department: { idDepartment: number; shedule: Schedule; isNight: boolean } | Record<string, never>;
  /** People are sorted by name. The keys are their positions. */
  employeesInfo: Record<number, EmployeeRanges>;
  prms: RangesChartParams | Record<string, never>;
}

interface EmployeeRanges {
  id: number;
  fullName: string;
  workZones: ZoneList;
  periodRanges: PeriodRanges | Record<string, never>;
}

/**
 * Only for the case that no people could be read; once they are, a failure names them too.
 */
const nothing: RangesChart = { department: {}, employeesInfo: {}, prms: {} };

const log = new ModuleLog("CHART_BY_EVENTS_RANGES");

/** Shows between which times of day each member of a department came and left. */
export class ChartsByEventsRangesClass {
  constructor(private readonly models: Models) {}

  /** A failure that finds nothing has what the chart shows all the same. */
  async make(prms: RangesChartParams): Promise<BasicResponse<RangesChart>> {
    const made = await attempt(() => this.draw(prms));
    if (!isOk(made)) log.outcome("MAKE", made, "report");
    return made;
  }

  private async draw(prms: RangesChartParams): Promise<BasicResponse<RangesChart>> {
    const { idDepartment, sEmployee, workZoneFlag, includeDelPersons, calendar } = prms;
    if (!calendar) return failure("ERROR_INVALID_PARAMETER", "Wrong incoming data");
    const shedule = await scheduleOf(this.models, idDepartment);
    const isNight = isByNight(shedule);
    const query = {
      employeeIdArr: sEmployee ?? undefined,
      departmentId: idDepartment,
      includeDeletedPersons: includeDelPersons,
    };
    const read = found(await this.models.Employee.readDataReport(query));
    if (!read) return failure("ERROR_NOT_FOUND", "Not enogth data for create chart", nothing);

    // Each person gets a map of their own, which is empty until eachPass hands over the passes.
    const people = read.employees.map((employee) => ({
      id: employee.id,
      fullName: employee.fullName,
      workZones: workZoneFlag ? workZoneList(employee) : [],
      passes: new Map() as PassesByDay,
    }));
    // Spreading the list turns positions into keys: two people become the entries 0 and 1, in the
    // order in which they were read.
    const chartOf = (employeesInfo: EmployeeRanges[]): RangesChart => ({
      department: { idDepartment, shedule, isNight },
      employeesInfo: { ...employeesInfo },
      prms,
    });
    // This does more than test: the callback fills the maps of the people, so it has to finish
    // before any history is made.
    if (!(await eachPass(this.models, people, prms, ({ passes }, pass) => addPass(passes, pass)))) {
      // The map of passes is only for working and is taken out of the answer, here and in the loop
      // below.
      const withoutRanges = people.map(({ passes, ...employee }) => ({ ...employee, periodRanges: {} }));
      return failure("ERROR_NOT_FOUND", "Not enogth data for create chart", chartOf(withoutRanges));
    }
    const employeesInfo: EmployeeRanges[] = [];
    for await (const { passes, ...employee } of unhurried(people)) {
      // Undefined lets all zones count. The empty list that stands in the answer when work zones
      // weren't asked for would let no pass count at all. With the flag set, an empty list does
      // mean that, and the ranges of that person are null.
      const workZones = workZoneFlag ? employee.workZones : undefined;
      // Only days with passes are in the map, so a day of absence doesn't affect the ranges.
      // Somebody without any pass gets ranges full of nulls as long as somebody else has one.
      const days = Array.from(passes, ([date, passes]) =>
        createDateHistoryByEvents({ passes, date, isNight, workZones }),
      );
      // Arrivals at 08:00 and 09:10 with departures at 17:00 and 18:20 give work from 09:10 to
      // 17:00, the time covered on both days.
      employeesInfo.push({ ...employee, periodRanges: createRangeByEvents(days) });
    }
    return ok("Chart is ready", chartOf(employeesInfo));
  }
}
