import { noAccess } from "../../models/parameters.ts";
import type { Models } from "../../models/registry.ts";
import { unwrap } from "../../utils/response.ts";
import { __ResponseAction } from "../global.ts";
import type { MessageKey } from "../systemLogMessage.ts";

/** Who comes into a department, and who leaves it. */
export interface MemberChanges {
  forAssigneeEmp?: readonly number[];
  forUnassignee?: readonly number[];
}

/**
 * Moves them all, or throws why somebody can't be moved. Whoever comes follows the rules of the department from then on, and
 * whoever leaves has none. Only members can leave: others have gone elsewhere since the editor was opened. It belongs into a
 * transaction, and takes few statements however many they are.
 */
export async function editMembers(
  models: Models,
  departmentsId: number,
  { forAssigneeEmp = [], forUnassignee = [] }: MemberChanges,
  login: string,
): Promise<void> {
  const { DepartmentsHasEmployee, Parameter } = models;
  const assigned = new Set(forAssigneeEmp);
  const coming = [...assigned];
  const unassigned = forUnassignee.filter((id) => !assigned.has(id));
  const members = await DepartmentsHasEmployee.table.findAll({ departmentsId, employeeId: unassigned });
  const leaving = [...new Set(members.flatMap(({ employeeId }) => employeeId ?? []))];
  const all = [...leaving, ...coming];
  if (all.length === 0) return;
  await DepartmentsHasEmployee.table.delete({ employeeId: all });
  unwrap(await Parameter.replaceAccess({ employeeId: leaving }, noAccess));
  unwrap(await Parameter.replaceAccess({ employeeId: coming }, { accessType: "department" }));
  const links = await DepartmentsHasEmployee.table.insertAll(
    coming.map((employeeId) => ({ employeeId, departmentsId })),
  );
  const linkOf = new Map(links.map((link) => [link.employeeId, link]));
  for (const employeeId of all) {
    const note = (key: MessageKey, data: unknown) =>
      __ResponseAction.employeeLog(key, data, login, employeeId);
    note("EMPLOYEE_DEPARTMENTS_REMOVED_OK", { employeeId });
    const link = linkOf.get(employeeId);
    if (link) note("EMPLOYEE_DEPARTMENT_ADD_OK", link);
    unwrap(await Parameter.eventUpdate({ employeeId }));
  }
}
