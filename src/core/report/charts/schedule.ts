import type { Models } from "../../../models/registry.ts";
import type { ScheduleRow } from "../../../models/schedules.ts";
import { found } from "../../../utils/response.ts";

/** Working hours, as times of day. */
export type Schedule = Pick<ScheduleRow, "dayStartTime" | "dayEndTime" | "lunchStartTime" | "lunchEndTime">;

/** The working hours of a department, all of them midnight where it has none. */
export async function scheduleOf({ Department }: Models, departmentId: number): Promise<Schedule> {
  const [department] = found(await Department.readDepartmentsReport([departmentId])) ?? [];
  const {
    dayStartTime = 0,
    dayEndTime = 0,
    lunchStartTime = 0,
    lunchEndTime = 0,
  } = department?.schedule ?? {};
  return { dayStartTime, dayEndTime, lunchStartTime, lunchEndTime };
}

export function isByNight({ dayStartTime, dayEndTime }: Schedule): boolean {
  return dayStartTime > dayEndTime;
}
