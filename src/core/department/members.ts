import { type AccessSettings, noAccess } from "../../models/parameters.ts";
import type { Models } from "../../models/registry.ts";
import { unwrap } from "../../utils/response.ts";
import { __ResponseAction } from "../global.ts";
import type { MessageKey } from "../systemLogMessage.ts";

/** Who comes into a department, and who leaves it. */
export interface MemberChanges {
  forAssigneeEmp?: readonly number[];
  forUnassignee?: readonly number[];
}

/** Moves them all, or throws why somebody can't be moved. It belongs into a transaction. */
export async function editMembers(
  models: Models,
  departmentId: number,
  { forAssigneeEmp = [], forUnassignee = [] }: MemberChanges,
  login: string,
): Promise<void> {
  for (const id of forUnassignee) await moveEmployee(models, id, undefined, login);
  for (const id of forAssigneeEmp) await moveEmployee(models, id, departmentId, login);
}

/** Out of every department and, if one is given, into that one. Its rules hold from then on, and else none. */
async function moveEmployee(
  { DepartmentsHasEmployee, Parameter }: Models,
  employeeId: number,
  departmentsId: number | undefined,
  login: string,
): Promise<void> {
  const note = (key: MessageKey, data: unknown) => __ResponseAction.employeeLog(key, data, login, employeeId);
  const access: AccessSettings = departmentsId ? { accessType: "department" } : noAccess;
  await DepartmentsHasEmployee.table.delete({ employeeId });
  unwrap(await Parameter.replaceAccess({ employeeId }, access));
  note("EMPLOYEE_DEPARTMENTS_REMOVED_OK", { employeeId });
  if (departmentsId)
    note(
      "EMPLOYEE_DEPARTMENT_ADD_OK",
      await DepartmentsHasEmployee.table.insert({ employeeId, departmentsId }),
    );
  unwrap(await Parameter.eventUpdate({ employeeId }));
}
