import type { Models } from "../../models/registry.ts";
import { attempt, type BasicResponse, failure, found, isOk, ok } from "../../utils/response.ts";
import { ModuleLog } from "../moduleLog.ts";
import { daysBetween, isReportable, type Period } from "./calendar.ts";
import type { CHARTS_TYPE_PARAMS_MAP } from "./charts/chartsMap.ts";
import { MILLISECONDS_IN_DAY } from "./helpers.ts";

interface ChartFilter extends Period {
  /** 0 stands for all departments. */
  idDepartment: number;
  /** An empty list stands for everybody. */
  selectedPersons?: number[] | null;
  includeDelPersons: boolean;
  chartParams: ChartParams;
}

/** What the screen sends back with the request for each chart. */
interface ChartParams {
  type: typeof CHARTS_TYPE_PARAMS_MAP.BY_ENTITYS_ONE_EMPLOYEE;
  selectedCntrlrs?: unknown;
  selectedEntitys?: unknown;
  zone: unknown;
  utcOffset?: unknown;
  /** The keys of the days that it has chosen. */
  calendar?: number[];
}

export interface ChartChoices {
  chartParams: ChartParams;
  prepared: {
    employeesList: { id: number; fullName: string; state: number; imgDist: string | null }[];
    calendar: number[];
  };
}

const log = new ModuleLog("CHART_PARAMS_HANDLER_CLASS");

/** Whose days can be drawn, and which. */
export class ChartParamsHandlerClass {
  constructor(private readonly models: Models) {}

  async make(filter: ChartFilter): Promise<BasicResponse<ChartChoices>> {
    const made = await attempt(async () => {
      const { selectedPersons, idDepartment, includeDelPersons, chartParams } = filter;
      if (!isReportable(filter)) return failure("ERROR_INVALID_PARAMETER", "Wrong incoming data");
      if (!selectedPersons) return failure("ERROR_INVALID_DATA", "Incoming data is null");
      const people = await this.models.Employee.readShortDataEmployeesList(
        selectedPersons,
        idDepartment,
        includeDelPersons,
      );
      return ok("Conversion params for employee chart by entitys done successfully", {
        chartParams,
        prepared: { employeesList: found(people) ?? [], calendar: chartParams.calendar ?? daysOf(filter) },
      });
    });
    if (!isOk(made)) log.outcome("MAKE", made, "report");
    return made;
  }
}

/** There are no more of them than days have begun between the two times. */
function daysOf({ fromDate, toDate }: Period): number[] {
  const quantity = Math.ceil((toDate - fromDate) / MILLISECONDS_IN_DAY);
  return daysBetween(fromDate, toDate).slice(0, Math.max(quantity, 0));
}
