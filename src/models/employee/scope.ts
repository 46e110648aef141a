/*
 * Turns a choice of people into one condition on employees. The parts are joined with "and", so
 * ids together with a department mean those of the ids who are its members. Departments are first
 * resolved to the ids of their members, which costs a read of its own.
 */
import { Op } from "sequelize";
import type { Maybe } from "../database/model.ts";
import { notRemoved } from "../database/removal.ts";
import type { Where } from "../database/table.ts";
import type { Models } from "../registry.ts";
import type { Columns } from "./columns.ts";

/** Whom a read is about. */
interface Scope {
  /** An empty list is no condition. */
  ids?: Maybe<readonly number[]>;
  /** 0 is no condition. */
  departmentId?: Maybe<number>;
  includeSubDepartments?: boolean;
  /**
   * When this is missing, removed people are left out.
   */
  withRemoved?: boolean;
}

export async function within(models: Models, scope: Scope): Promise<Where<Columns>> {
  const { ids, departmentId, includeSubDepartments, withRemoved } = scope;
  const conditions: Where<Columns>[] = [];
  if (!withRemoved) conditions.push({ state: notRemoved });
  if (ids?.length) conditions.push({ id: [...ids] });
  if (departmentId) {
    const { Department } = models;
    const departments = includeSubDepartments ? await Department.getSubtreeIds(departmentId) : [departmentId];
    // The condition is added even if there are no members. Skipping it would turn an empty
    // department into everybody.
    conditions.push({ id: await membersOf(models, departments) });
  }
  return { [Op.and]: conditions };
}

export async function membersOf(
  { DepartmentsHasEmployee }: Models,
  departments: number[],
): Promise<number[]> {
  const memberships = await DepartmentsHasEmployee.table.findAll(
    { departmentsId: departments },
    { columns: ["employeeId"] },
  );
  // Memberships without an employee are dropped. Somebody in several of the departments appears
  // several times.
  return memberships.flatMap(({ employeeId }) => employeeId ?? []);
}
