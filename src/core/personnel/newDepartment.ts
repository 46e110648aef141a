import type { DepartmentAccess } from "../../models/parameters.ts";
import type { Models } from "../../models/registry.ts";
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

/**
 * Answers the department with this name, and whether it is a new one whose people may pass everywhere. One that is there
 * stays as it is.
 */
export function departmentOf(
  models: Models,
  department: NewDepartment,
  login: string,
): Promise<BasicResponse<{ id: number; isOpen: boolean }>> {
  const { name, accessTypeSource = "allow" } = department;
  return attempt(async () => {
    const known = await models.Department.table.findOne({ name });
    if (known) return ok("The department is there", { id: known.id, isOpen: false });
    const isOpen = accessTypeSource === "allow";
    const personalSettings = isOpen ? everywhere : nowhereYet;
    const form = { name, comment: "", parentId: 0, ...hours, personalSettings };
    const created = await new DepartmentClass(models, login).createDepartment(form);
    // Somebody else has just made it.
    if (created.status === "ERROR_ALREADY_EXIST") return departmentOf(models, department, login);
    return ok("The department is made", { id: unwrap(created).id, isOpen });
  });
}
