import { models } from "../../../models/index.ts";
import type { ScheduleRow } from "../../../models/schedules.ts";
import { found } from "../../../utils/response.ts";

/** Times of day. */
export type Schedule = Pick<ScheduleRow, "dayStartTime" | "dayEndTime" | "lunchStartTime" | "lunchEndTime">;

/** The working hours of a department, all of them midnight where it has none. */
export async function scheduleOf(departmentId: number): Promise<Schedule> {
  const [department] = found(await models.Department.readDepartmentsReport([departmentId])) ?? [];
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
