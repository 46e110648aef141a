import type { WantedPage } from "../../widgets/pagination.ts";

export type ReportType = "timesheet" | "movements" | "traffic";

type YesOrNo = "yes" | "no";

/** What the filter asks for. All reports and charts are made from it. Lists hold ids; an empty one means all. */
export interface ReportParameters {
  /* Door times. */
  fromDate: number;
  toDate: number;
  workZoneState: YesOrNo;
  /** 0 for all. */
  departmentId: number;
  includeSubDepartments: boolean;
  groupByDepartments: boolean;
  /** "0" for no pay, "1" by the rate in `tariffCurrencyInput`, "2" by each person's own, "3" by those of the zones. */
  tariffSelect: string;
  tariffCurrencyInput: string;
  selectedPersons: string[];
  /** The codes, or "all" alone. */
  selectedEventsTypes: string[];
  includeDelPersons: YesOrNo;
  lunchTime: YesOrNo;
  selectedEntitys: string[];
  selectedCntrlrs: string[];
  /** How many minutes the browser is ahead of UTC. */
  utcOffset: number;
  /** The days of the period, oldest first. */
  calendar: number[];
}

/** What a timesheet is made from, in the order in which it stands in the address of a workbook. */
export function timesheetChoices(parameters: ReportParameters) {
  return {
    zone: parameters.workZoneState === "yes",
    rateFlag: parameters.tariffSelect,
    generalRate: parameters.tariffCurrencyInput || 0,
    includeDelPersons: parameters.includeDelPersons === "yes",
    includeSubDepartments: parameters.includeSubDepartments,
    groupByDepartments: parameters.groupByDepartments,
    selectedPersons: parameters.selectedPersons,
    lunchTime: parameters.lunchTime === "yes",
    selectedEntitys: parameters.selectedEntitys,
    selectedCntrlrs: parameters.selectedCntrlrs,
    calendar: parameters.calendar,
    utcOffset: parameters.utcOffset,
  };
}

/** What narrows movements down, in the order in which it stands in the cookie for their workbook. */
export function movementChoices(parameters: ReportParameters) {
  return {
    departmentId: parameters.departmentId,
    includeSubDepartments: parameters.includeSubDepartments,
    selectedPersons: parameters.selectedPersons,
    includeDelPersons: parameters.includeDelPersons === "yes",
    selectedEntitys: parameters.selectedEntitys,
    selectedCntrlrs: parameters.selectedCntrlrs,
    selectedEventsTypes: parameters.selectedEventsTypes,
  };
}

export function periodPath({ fromDate, toDate }: ReportParameters): string {
  return `from/${fromDate}/to/${toDate}`;
}

export const firstPage: WantedPage = { page: 1, start: 0, length: 10 };
