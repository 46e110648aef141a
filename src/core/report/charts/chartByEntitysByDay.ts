/*
 * Draws one person's day from midnight to midnight: the stays in each zone, the times of coming
 * and leaving, and the names and colours of the zones. The person is read first, then the hours of
 * the department and the work zones, and only then the passes, because the zones narrow down which
 * passes are asked for. What is known gathers in one chart on the way, so that a later failure can
 * still carry it.
 */
import type { DetailedEmployee } from "../../../models/employee.ts";
import type { EntityRow } from "../../../models/entity.ts";
import type { Models } from "../../../models/registry.ts";
import { attempt, type BasicResponse, failure, found, isOk, ok, unwrap } from "../../../utils/response.ts";
import { ModuleLog } from "../../moduleLog.ts";
import type { Period } from "../calendar.ts";
import { MILLISECONDS_IN_DAY } from "../helpers.ts";
import { eachPass } from "../passes.ts";
import type { Pass } from "../types.ts";
import { createDateHistoryByEvents, type DayHistory } from "./dayHistory.ts";
import { isByNight, type Schedule, scheduleOf } from "./schedule.ts";
import { desiredZones, workZoneList, type ZoneList } from "./zones.ts";

export interface DayChartParams {
  sEmployee: number;
  /** The key of the day. */
  date: number;
  /** Whether only work zones count. */
  zone: boolean;
  /* Each of these is null when nothing is left out. */
  selectedEntitys: number[] | null;
  selectedCntrlrs: number[] | null;
}

/** An empty record stands for what wasn't found. */
export interface DayChart {
  employeeFullInfo: Partial<Pick<DetailedEmployee, "id" | "fullName" | "shortName">>;
  /** Only zones in which somebody has stayed are listed. */
  entitysInfo: Record<number, Pick<EntityRow, "name" | "color">>;
  historyByEvents: Partial<DayHistory>;
  params: Partial<JournalQuery>;
  schedule: Partial<Schedule>;
  workZones: ZoneList | Record<string, never>;
}

interface JournalQuery extends Period {
  sEmployee: number[];
  /** A list that is empty or null leaves nothing out. */
  sEntitys: number[] | null;
  sControllers: number[] | null;
}

/**
 * The failures and the finished chart share these inner records, since a spread copies only the
 * outer one. Whoever fills one in has to put a new record in its place first, as draw does with
 * params.
 */
const nothing: DayChart = {
  employeeFullInfo: {},
  entitysInfo: {},
  historyByEvents: {},
  params: {},
  schedule: {},
  workZones: {},
};

const log = new ModuleLog("CHART_BY_ENTITY_CLASS");

/** Shows one day of one person, zone by zone. */
export class ChartsByEntitysByDayClass {
  constructor(private readonly models: Models) {}

  /** A failure that finds nothing has what the chart shows all the same. */
  async make(params: DayChartParams): Promise<BasicResponse<DayChart>> {
    const made = await attempt(() => this.draw(params));
    if (!isOk(made)) log.outcome("MAKE", made, "report");
    return made;
  }

  private async draw(params: DayChartParams): Promise<BasicResponse<DayChart>> {
    const { date, zone, selectedEntitys, selectedCntrlrs } = params;
    const query = { employeeIdArr: [params.sEmployee], includeDeletedPersons: true };
    const employee = found(await this.models.Employee.readDataReport(query))?.employees[0];
    if (!employee) return failure("ERROR_NOT_FOUND", "Empty employees list", nothing);

    const { id, fullName, shortName, departmentsInfo } = employee;
    const [department] = departmentsInfo;
    // Only the first department counts. Somebody without one has no schedule, which ends up as an
    // empty record and as work by day.
    const schedule = department && (await scheduleOf(this.models, department.id));
    // An empty list here means either that work zones weren't asked for or that the person has
    // none; the flag tells the two apart further down.
    const workZones = zone ? workZoneList(employee) : [];
    const span = { fromDate: date, toDate: date + MILLISECONDS_IN_DAY };
    const choices = { sEntitys: selectedEntitys, sControllers: selectedCntrlrs };
    const chart: DayChart = {
      ...nothing,
      employeeFullInfo: { id, fullName, shortName },
      schedule: schedule ?? {},
      workZones,
      params: { ...span, sEmployee: [id], ...choices },
    };
    // With work zones [3], a choice of [3, 7] becomes [3]. With every zone as a work zone and no
    // choice, it becomes an empty list, which leaves nothing out.
    const sEntitys = zone ? desiredZones(selectedEntitys, workZones) : selectedEntitys;
    // Undefined mustn't be turned into an empty list: the query would then take in all zones
    // instead of none. The chart that goes back here still has the screen's own choice in its
    // params.
    if (sEntitys === undefined)
      return failure("ERROR_NOT_FOUND", "Employee has not any work zones for the chart.", chart);
    chart.params.sEntitys = sEntitys;

    const passes: Pass[] = [];
    // The narrowed zones have to come after the choices, whose sEntitys they override.
    const scope = { ...span, ...choices, sEntitys };
    const hasRecords = await eachPass(this.models, [employee], scope, (_, pass) => passes.push(pass));
    if (!hasRecords)
      return failure("ERROR_NOT_FOUND", "Employee has not any events by filter for the chart.", chart);
    // A schedule from 20:00 to 05:00 is by night, as 72,000,000 is greater than 18,000,000. Equal
    // times, such as the two midnights of a department without hours, count as day.
    const isNight = schedule !== undefined && isByNight(schedule);
    // No work zones are handed over, because the scope of the passes has already been narrowed to
    // them.
    const historyByEvents = createDateHistoryByEvents({ passes, date, isNight });
    const entitysInfo = await this.zonesIn(historyByEvents);
    return ok("Chart is ready", { ...chart, historyByEvents, entitysInfo });
  }

  private async zonesIn({ periodsByEntity }: DayHistory): Promise<DayChart["entitysInfo"]> {
    // The keys of a record are strings, while the model is asked by numeric ids.
    const ids = Object.keys(periodsByEntity).map(Number);
    const zones = unwrap(await this.models.Entity.getEntitysShortInfo(ids));
    return Object.fromEntries(zones.map(({ id, name, color }) => [id, { color, name }]));
  }
}
