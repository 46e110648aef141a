import type { WorkingHours } from "../../src/models/schedules.ts";

/** The working hours of a department for which none were set, and which tolerates nothing. */
export const noHours: WorkingHours = {
  dayStartTime: 0,
  dayEndTime: 0,
  lunchStartTime: 0,
  lunchEndTime: 0,
  shortDay: 0,
  shortDayEndTime: 0,
  startEarly: 0,
  startLate: 0,
  endEarly: 0,
  endLate: 0,
  outOfOffice: 0,
};
