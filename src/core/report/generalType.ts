/* The words that the reports share with the browser and the database. */

export const DEFAULT_OFFSET = 0;
export const DEFAULT_LIMIT = 10;

/** A reply has no more rows, because it is made into text in one go. */
export const LONGEST_PAGE = 1000;

export const REPORT_TYPE = { TIMESHEET: "timesheet", MOVEMENT: "movement", TRAFFIC: "traffic" } as const;

/** How a timesheet prices the time worked. */
export const RATE_TYPE = {
  /** Not at all. */
  DISACTIVE: 0,
  /** By one rate for everybody. */
  GENERAL: 1,
  /** By each person's own rate. */
  PERSONAL: 2,
  /** By the rates of the zones. */
  ENTITYS: 3,
} as const;

/** Whether a rule counts the time in its zone as work. */
export const TYPE_WORK_ZONE = {
  YES: "yes",
  NO: "no",
  /** As the rules of the department say. */
  DEPARTMENT: "department",
} as const;

/** Which way somebody went, as an access record has it. */
export const DIRECTION = { IN: 0, OUT: 1 } as const;
