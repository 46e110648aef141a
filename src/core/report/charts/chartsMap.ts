/* The kinds of charts. */

export const CHARTS_GENERAL_MAP = {
  BY_ENTITYS_ONE_EMPLOYEE: "employeeByEntitys",
  BY_EVENTS_RANGES_CHART: "employeesByEventsRanges",
} as const;

/** The charts as the browser names them. */
export const CHARTS_TYPE_PARAMS_MAP = {
  BY_ENTITYS_ONE_EMPLOYEE: "BY_ENTITYS_ONE_EMPLOYEE",
  BY_EVENTS_RANGES_CHART: "BY_EVENTS_RANGES_CHART",
} as const;
