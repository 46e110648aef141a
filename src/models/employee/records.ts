import { notRemoved } from "../database/removal.ts";
import type { DepartmentRow } from "../departments.ts";
import type { DepartmentsHasEmployeeRow } from "../departmentsHasEmployees.ts";
import type { EntityRow } from "../entity.ts";
import type { IdentifierRow } from "../identifier/columns.ts";
import { type IdentifierRecord, shownColumns } from "../identifier/queries.ts";
import type { ParameterRow } from "../parameters.ts";
import type { Models } from "../registry.ts";
import type { EmployeeRow } from "./columns.ts";

/** Somebody with all that belongs to him, but no PIN. */
export interface DetailedEmployee extends EmployeeRow {
  identifiers: IdentifierRecord[];
  parameters: ParameterRow[];
  selectedDepartments: DepartmentsHasEmployeeRow[];
  departmentsInfo: (DepartmentRow & { entities: ParameterRow[] })[];
}

/** Somebody as the access rules are made from him. */
export interface FullEmployee extends EmployeeRow {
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

export async function detailedRecords(
  models: Models,
  employees: readonly EmployeeRow[],
): Promise<DetailedEmployee[]> {
  const identifiersOf = await models.Identifier.table.referring("employeeId", employees, shownColumns);
  const rulesOf = await accessRules(models, employees, (department, entities) => ({
    ...department,
    entities,
  }));
  return employees.map((employee) => ({
    ...employee,
    identifiers: identifiersOf(employee),
    ...rulesOf(employee),
  }));
}

export async function fullRecords(
  models: Models,
  employees: readonly EmployeeRow[],
): Promise<FullEmployee[]> {
  const identifiersOf = await models.Identifier.table.referring("employeeId", employees);
  const zones = new Map(
    (await models.Entity.table.find({ where: { state: notRemoved } })).map((zone) => [
      zone.id as number | null,
      zone,
    ]),
  );
  const rulesOf = await accessRules(models, employees, (props, rules) => ({
    props,
    entities: rules.flatMap((parameters) => {
      const zone = zones.get(parameters.entityId);
      return zone ? [{ parameters, props: zone }] : [];
    }),
    parameters: rules.filter(({ entityId }) => entityId === null),
  }));
  return employees.map((employee) => {
    const { parameters, departmentsInfo } = rulesOf(employee);
    return { ...employee, identifiers: identifiersOf(employee), parameters, departmentsInfo };
  });
}

/** Answers for each of the people his own rules and his departments with theirs. */
async function accessRules<Department>(
  { Department, DepartmentsHasEmployee, Parameter }: Models,
  employees: readonly EmployeeRow[],
  withRules: (department: DepartmentRow, rules: ParameterRow[]) => Department,
) {
  const ownRulesOf = await Parameter.table.referring("employeeId", employees);
  const membershipsOf = await DepartmentsHasEmployee.table.referring("employeeId", employees);
  const ids = employees.flatMap(membershipsOf).map(({ departmentsId }) => departmentsId);
  const departments = [...(await Department.table.byId(ids)).values()];
  const rulesOf = await Parameter.table.referring("departmentId", departments);
  const byId = new Map(
    departments.map((department) => [
      department.id as number | null,
      withRules(department, rulesOf(department)),
    ]),
  );
  return (employee: EmployeeRow) => {
    const selectedDepartments = membershipsOf(employee);
    return {
      parameters: ownRulesOf(employee),
      selectedDepartments,
      departmentsInfo: selectedDepartments.flatMap(({ departmentsId }) => byId.get(departmentsId) ?? []),
    };
  };
}
