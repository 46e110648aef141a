import type { DepartmentRow } from "../../models/departments.ts";
import type { DepartmentAccess } from "../../models/parameters.ts";
import { attempt, type BasicResponse, ok, unwrap } from "../../utils/response.ts";
import { DepartmentClass } from "../departmentClass.ts";
import type { NewDepartment } from "./workerRecord.ts";

const HOUR = 3_600_000;
const TOLERANCE = HOUR / 4;

const hours = {
  dayStartTime: 8 * HOUR,
  dayEndTime: 19 * HOUR,
  lunchStartTime: 12 * HOUR,
  lunchEndTime: 13 * HOUR,
  shortDay: 0,
  shortDayEndTime: 0,
  startEarly: TOLERANCE,
  startLate: TOLERANCE,
  endEarly: TOLERANCE,
  endLate: TOLERANCE,
  outOfOffice: HOUR / 2,
};

const everywhere: DepartmentAccess = { accessType: "allow", workZone: "yes", access: "ever" };
/** Rules of single zones don't come with a file. */
const nowhereYet: DepartmentAccess = { accessType: "entity", objectsSettings: [] };

/** Answers the id of the department with this name. One that is there stays as it is. */
export function departmentOf(
  { name, accessTypeSource = "allow" }: NewDepartment,
  login: string,
): Promise<BasicResponse<number>> {
  return attempt(async () => {
    const personalSettings = accessTypeSource === "allow" ? everywhere : nowhereYet;
    const form = { name, comment: "", parentId: 0, ...hours, personalSettings };
    const created = await new DepartmentClass(login).createDepartment(form);
    const isThere = created.status === "ERROR_ALREADY_EXIST";
    return ok("Found department", isThere ? (created.data as DepartmentRow).id : unwrap(created).id);
  });
}
