import { models } from "../../models/index.ts";
import { isOk } from "../../utils/response.ts";
import { __ResponseAction } from "../global.ts";
import { ModuleLog } from "../moduleLog.ts";
import { labelled, type Outcome } from "../outcome.ts";

export const EMPLOYEES_CLASS = "EMPLOYEES_CLASS";

/* What people have beside their record. A step that fails is told in the logs, and the next one follows. */

/** All cards that somebody is to hold. */
export interface HeldCards {
  exist: readonly { id: number }[];
}

/** Gives somebody these cards, whoever had them, and takes the others back. Those stay switched on. */
export async function attachIdentifiersToWorker(
  employeeId: number,
  { exist }: HeldCards,
  login: string,
): Promise<void> {
  const log = new ModuleLog(EMPLOYEES_CLASS, login);
  const journal = (key: Outcome["key"], ids: object) =>
    log.journal("MANAGEMENT_IDENTIFIER", key, labelled({ ...ids, "Employee ID": employeeId }));
  const note = (key: string, id: number, owner: number | null) =>
    __ResponseAction.identifierLog(key, { id, employeeId }, id, login, owner);

  const employee = await models.Employee.readData(employeeId);
  if (!isOk(employee)) return journal("IDENTIFIERS_GET_EMPLOYEE_ERROR", {});
  const others = new Set(employee.data.identifiers.map(({ id }) => id));
  for (const { id } of exist) {
    others.delete(id);
    if (isOk(await models.Identifier.connectWorker(id, employeeId))) {
      journal("IDENTIFIER_ADD_TO_EMPLOYEE_OK", { "Identifier ID": id });
      note("IDENTIFIER_ADD_TO_EMPLOYEE_OK", id, employeeId);
    } else note("IDENTIFIER_ADD_TO_EMPLOYEE_ERROR", id, null);
  }
  for (const id of others) {
    const released = await models.Identifier.deleteWorkerToIdentifier(id);
    const isReleased = isOk(released);
    const key = isReleased ? "IDENTIFIER_DELETE_EMPLOYEE_OK" : "IDENTIFIER_DELETE_EMPLOYEE_ERROR";
    journal(key, { "Identifier ID": id, ...(!isReleased && { STATUS: released.status }) });
    note(key, id, employeeId);
  }
}

/** Moves somebody into these departments, out of all others. */
export async function connectWorkerToDepartment(
  employeeId: number,
  departments: readonly number[],
  login: string,
): Promise<void> {
  const { DepartmentsHasEmployee } = models;
  const note = (key: string, data: unknown) => __ResponseAction.employeeLog(key, data, login, employeeId);
  const left = await DepartmentsHasEmployee.deleteConnection(employeeId);
  if (isOk(left)) note("EMPLOYEE_DEPARTMENTS_REMOVED_OK", left.data);
  else if (left.status !== "ERROR_NOT_FOUND") note("EMPLOYEE_DEPARTMENTS_REMOVED_ERROR", left.data ?? {});
  for (const departmentsId of departments) {
    const joined = await DepartmentsHasEmployee.connectionWorkerToDepartment(employeeId, departmentsId);
    if (isOk(joined)) note("EMPLOYEE_DEPARTMENT_ADD_OK", joined.data);
    else note("EMPLOYEE_DEPARTMENT_ADD_ERROR", { departmentsId });
  }
}
