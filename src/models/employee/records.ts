/*
 * Joins employee rows with their cards, access rules and departments. detailedRecords and
 * fullRecords share one routine, join, and differ in the form they pass to it: which card columns
 * are read and how a department and an employee are shaped. join goes through the rows in blocks,
 * reads the belongings of each block, and keeps the departments it has loaded for the blocks that
 * follow. There is one record for each row, in the order of the rows.
 */
import { notRemoved } from "../database/removal.ts";
import type { DepartmentRow } from "../departments.ts";
import type { DepartmentsHasEmployeeRow } from "../departmentsHasEmployees.ts";
import type { EntityRow } from "../entity.ts";
import { columnsWithoutPin, type IdentifierRecord, type IdentifierRow } from "../identifier.ts";
import type { ParameterRow } from "../parameters.ts";
import type { Models } from "../registry.ts";
import type { EmployeeRow } from "./columns.ts";

/** A person with cards, rules and departments, but no PIN. */
export interface DetailedEmployee extends EmployeeRow {
  identifiers: IdentifierRecord[];
  parameters: ParameterRow[];
  selectedDepartments: DepartmentsHasEmployeeRow[];
  departmentsInfo: (DepartmentRow & { entities: ParameterRow[] })[];
}

/** A person as the access rules are made from. */
export interface FullEmployee extends EmployeeRow {
  /**
   * Cards come with all their columns, the PIN included, because fullRecords names no cardColumns.
   * Such records shouldn't go where a DetailedEmployee is expected.
   */
  identifiers: IdentifierRow[];
  parameters: ParameterRow[];
  departmentsInfo: DepartmentRules[];
}

interface DepartmentRules {
  props: DepartmentRow;
  /** The rules of single zones. Those of removed zones are left out. */
  entities: { parameters: ParameterRow; props: EntityRow }[];
  /** The rules of all zones. */
  parameters: ParameterRow[];
}

/** People whose records are put together at once, before the event loop goes on. */
export const BLOCK = 500;

export function detailedRecords(
  models: Models,
  employees: readonly EmployeeRow[],
): Promise<DetailedEmployee[]> {
  return join(models, employees, {
    cardColumns: columnsWithoutPin,
    department: (department, entities) => ({ ...department, entities }),
    employee: (employee, belongings) => ({ ...employee, ...belongings }),
  });
}

export async function fullRecords(
  models: Models,
  employees: readonly EmployeeRow[],
): Promise<FullEmployee[]> {
  // The zones are read once, before the join, and serve all departments. A rule whose zone has
  // been removed finds nothing in this map and is left out.
  const zones = await models.Entity.table.find({ where: { state: notRemoved } });
  // The key type admits null because a rule's entityId may be null. No zone has that key, so rules
  // for all zones stay out of entities and are collected by the filter below.
  const zonesById = new Map(zones.map((zone) => [zone.id as number | null, zone]));
  return join(models, employees, {
    department: (props, rules) => ({
      props,
      entities: rules.flatMap((parameters) => {
        const zone = zonesById.get(parameters.entityId);
        return zone ? [{ parameters, props: zone }] : [];
      }),
      parameters: rules.filter(({ entityId }) => entityId === null),
    }),
    // The fields are named one by one to leave out selectedDepartments, which join also supplies.
    employee: (employee, { identifiers, parameters, departmentsInfo }) => ({
      ...employee,
      identifiers,
      parameters,
      departmentsInfo,
    }),
  });
}

interface Form<Card extends keyof IdentifierRow, Department, Employee> {
  /** All of them when absent. */
  cardColumns?: readonly Card[];
  /**
   * Runs when a department is loaded, not for each member. All its members' records then share the
   * one result, so changing it in one record changes it in the others.
   */
  department: (department: DepartmentRow, rules: ParameterRow[]) => Department;
  employee: (
    employee: EmployeeRow,
    belongings: {
      identifiers: Pick<IdentifierRow, Card | "id">[];
      parameters: ParameterRow[];
      selectedDepartments: DepartmentsHasEmployeeRow[];
      departmentsInfo: Department[];
    },
  ) => Employee;
}

async function join<
  Card extends keyof IdentifierRow = keyof IdentifierRow,
  Department = never,
  Employee = never,
>(
  models: Models,
  employees: readonly EmployeeRow[],
  form: Form<Card, Department, Employee>,
): Promise<Employee[]> {
  const { Identifier, Parameter, DepartmentsHasEmployee } = models;
  const departments = new Map<number | null, Department>();
  const joined: Employee[] = [];
  for (let start = 0; start < employees.length; start += BLOCK) {
    const block = employees.slice(start, start + BLOCK);
    const identifiersOf = await Identifier.table.referring("employeeId", block, form.cardColumns);
    const parametersOf = await Parameter.table.referring("employeeId", block);
    const membershipsOf = await DepartmentsHasEmployee.table.referring("employeeId", block);
    const ids = block.flatMap(membershipsOf).map(({ departmentsId }) => departmentsId);
    // Departments loaded for earlier blocks are skipped: if the first block brought 2 and 5, a
    // second one with 5 and 8 loads only 8.
    const newIds = ids.filter((id) => !departments.has(id));
    // The map must be filled before the loop over the block, which takes each person's departments
    // from it.
    for (const [department, rules] of await departmentsWithRules(models, newIds))
      departments.set(department.id, form.department(department, rules));
    for (const employee of block) {
      // The memberships are passed on as they are, while departmentsInfo has only departments that
      // were found. The two lists can therefore differ in length.
      const selectedDepartments = membershipsOf(employee);
      joined.push(
        form.employee(employee, {
          identifiers: identifiersOf(employee),
          parameters: parametersOf(employee),
          selectedDepartments,
          departmentsInfo: selectedDepartments.flatMap(
            ({ departmentsId }) => departments.get(departmentsId) ?? [],
          ),
        }),
      );
    }
  }
  return joined;
}

async function departmentsWithRules(
  { Department, Parameter }: Models,
  ids: readonly (number | null)[],
): Promise<[DepartmentRow, ParameterRow[]][]> {
  // Later blocks often bring no new department, and then nothing is read.
  if (ids.length === 0) return [];
  // The rows come back in a map by id, so a department that several people of a block share is
  // loaded and shaped once.
  const departments = [...(await Department.table.byId(ids)).values()];
  const rulesOf = await Parameter.table.referring("departmentId", departments);
  return departments.map((department) => [department, rulesOf(department)]);
}
