import { type AccessSettings, noAccess } from "../../models/parameters.ts";
import type { Models } from "../../models/registry.ts";
import { attempt, type BasicResponse, isOk, ok, unwrap } from "../../utils/response.ts";
import { __ResponseAction } from "../global.ts";
import type { MessageKey } from "../systemLogMessage.ts";
import { log } from "./log.ts";

/** Who comes into a department, and who leaves it. */
export interface MemberChanges {
  forAssigneeEmp?: readonly number[];
  forUnassignee?: readonly number[];
}

/** Those who lose their access come first. Somebody who can't be moved doesn't keep the others where they are. */
export async function editMembers(
  models: Models,
  departmentId: number,
  { forAssigneeEmp = [], forUnassignee = [] }: MemberChanges,
  login: string,
): Promise<void> {
  const failures: BasicResponse[] = [];
  const move = async (step: string, employeeId: number, target?: number) => {
    const moved = await moveEmployee(models, employeeId, target, login);
    if (isOk(moved)) return;
    log.outcome(step, moved);
    failures.push(moved);
  };
  for (const id of forUnassignee) await move("UNASSIGNEE_EMPLOYEES", id);
  for (const id of forAssigneeEmp) await move("ASSIGNEE_ENPLOYEES", id, departmentId);
  if (failures[0]) throw failures[0];
}

/** Out of every department and, if one is given, into that one. Its rules hold from then on, and else none. */
async function moveEmployee(
  { DepartmentsHasEmployee, Parameter, connection }: Models,
  employeeId: number,
  departmentsId: number | undefined,
  login: string,
): Promise<BasicResponse<unknown>> {
  const note = (key: MessageKey, data: unknown) => __ResponseAction.employeeLog(key, data, login, employeeId);
  const access: AccessSettings = departmentsId ? { accessType: "department" } : noAccess;
  const moved = await attempt(async () => {
    const link = await connection.transaction(async () => {
      const left = await DepartmentsHasEmployee.deleteConnection(employeeId);
      if (left.status !== "ERROR_NOT_FOUND") unwrap(left);
      unwrap(await Parameter.replaceAccess({ employeeId }, access));
      if (!departmentsId) return undefined;
      return unwrap(await DepartmentsHasEmployee.connectionWorkerToDepartment(employeeId, departmentsId));
    });
    return ok("Employee is moved", link);
  });
  if (isOk(moved)) {
    note("EMPLOYEE_DEPARTMENTS_REMOVED_OK", { employeeId });
    if (moved.data) note("EMPLOYEE_DEPARTMENT_ADD_OK", moved.data);
    await Parameter.eventUpdate({ employeeId });
  } else if (departmentsId) note("EMPLOYEE_DEPARTMENT_ADD_ERROR", { departmentsId });
  else note("EMPLOYEE_DEPARTMENTS_REMOVED_ERROR", { employeeId });
  return moved;
}
