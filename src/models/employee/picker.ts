/*
 * Turns employee ids into the lines of a picker list in two steps. First the ids become pairs of
 * person and department, then pickerRecords fills the pairs with names. A caller can cut a page
 * out of the ids before the first step or out of the pairs before the second, so that names are
 * read only for what is shown.
 */
import { groupBy } from "../../utils/groupBy.ts";
import type { DepartmentsHasEmployeeRow } from "../departmentsHasEmployees.ts";
import type { Models } from "../registry.ts";
import type { EmployeeRow } from "./columns.ts";

/** A person in one department, or in none. */
type Place = Pick<DepartmentsHasEmployeeRow, "employeeId" | "departmentsId">;

/** A line of the department editor's lists. */
export interface PickerRecord extends Pick<EmployeeRow, "id" | "fullName" | "personalNumber" | "imgDist"> {
  departmentId: number | null;
  departmentName: string | null;
}

/** A place for each membership of these people, and one for whoever has none. */
export async function placesOf({ DepartmentsHasEmployee }: Models, ids: readonly number[]): Promise<Place[]> {
  const columns = ["employeeId", "departmentsId"] as const;
  const memberships = await DepartmentsHasEmployee.table.findAll({ employeeId: [...ids] }, { columns });
  const byEmployee = groupBy(memberships, ({ employeeId }) => employeeId);
  // Going through ids, not memberships, keeps the caller's order. For ids [7, 3], where only 3 is
  // in a department, say 2, the result is 7 with null, then 3 with 2.
  return ids.flatMap((id): Place[] => byEmployee.get(id) ?? [{ employeeId: id, departmentsId: null }]);
}

export async function pickerRecords(
  { Department, Employee }: Models,
  places: readonly Place[],
): Promise<PickerRecord[]> {
  const employees = await Employee.table.byId(
    places.map(({ employeeId }) => employeeId),
    ["fullName", "personalNumber", "imgDist"],
  );
  const departments = await Department.table.byId(places.map(({ departmentsId }) => departmentsId));
  return places.flatMap(({ employeeId, departmentsId }) => {
    const employee = employees.get(employeeId);
    const { id: departmentId = null, name: departmentName = null } = departments.get(departmentsId) ?? {};
    // A place whose employee isn't found gives no line, so the result can be shorter than places.
    return employee ? [{ ...employee, departmentId, departmentName }] : [];
  });
}
