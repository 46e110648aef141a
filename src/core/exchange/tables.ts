import type { Columns } from "../../models/database/columns.ts";
import type { ExchangeableModel } from "../../models/database/model.ts";
import type { Models } from "../../models/registry.ts";

/** The tables of a dump. Those that others refer to come before them. */
export const tableImport = [
  "utcTimeZone",
  "IdentifierType",
  "Converter",
  "Entity",
  "Controller",
  "ControllerEvent",
  "ReasonsLockMode",
  "Employee",
  "EmployeesLockMode",
  "Identifier",
  "Department",
  "Schedule",
  "Period",
  "Parameter",
  "DepartmentsHasEmployee",
  "PassPoint",
  "AccessGateWayEvent",
  "User",
  "EmployeeLog",
  "IdentifierLog",
  "UsersAuthLinks",
  "ModePeriods",
  "WaitingAccessEvent",
] as const;

export type ExchangedTable = (typeof tableImport)[number];

const accounts: readonly ExchangedTable[] = ["User", "UsersAuthLinks"];

const journals: readonly ExchangedTable[] = [
  "ControllerEvent",
  "AccessGateWayEvent",
  "EmployeeLog",
  "IdentifierLog",
  "WaitingAccessEvent",
];

/** Whether a table has anything to do with who may pass which door. */
export function isOfAccess(name: ExchangedTable): boolean {
  return !accounts.includes(name) && !journals.includes(name);
}

/** The rows are plain records on their way from one database to another. */
export type AnyModel = ExchangeableModel<Columns>;

export function modelOf(models: Models, name: ExchangedTable): AnyModel {
  return models[name] as unknown as AnyModel;
}
