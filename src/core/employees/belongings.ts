import { outdated } from "../../models/database/outdated.ts";
import type { Models } from "../../models/registry.ts";
import { isOk, unwrap } from "../../utils/response.ts";
import { __ResponseAction } from "../global.ts";
import { ModuleLog } from "../moduleLog.ts";
import { labelled, type Outcome } from "../outcome.ts";

export const EMPLOYEES_CLASS = "EMPLOYEES_CLASS";

/* What people have beside their record. That somebody else has removed a card or a department is told in the logs. */

/** All cards that somebody is to hold. */
export interface HeldCards {
  exist: readonly { id: number }[];
  /** Those that were held when the editor was opened. One that somebody else has taken away since must not come back. */
  held?: readonly number[];
}

/** Gives somebody these cards, whoever had them, and takes the others back. Those stay switched on. */
export async function attachIdentifiersToWorker(
  models: Models,
  employeeId: number,
  { exist, held }: HeldCards,
  login: string,
): Promise<void> {
  const log = new ModuleLog(EMPLOYEES_CLASS, login);
  const tell = (key: Outcome["key"], id: number, owner: number | null) => {
    const details = labelled({ "Identifier ID": id, "Employee ID": employeeId });
    if (owner) models.connection.onceStored(() => log.journal("MANAGEMENT_IDENTIFIER", key, details));
    __ResponseAction.identifierLog(key, { id, employeeId }, id, login, owner);
  };
  const others = new Set(await models.Identifier.table.ids({ where: { employeeId } }));
  if (held && (held.length !== others.size || !held.every((id) => others.has(id)))) throw outdated();
  for (const { id } of exist) {
    const isHeld = others.delete(id);
    const given = await models.Identifier.connectWorker(id, employeeId, isHeld);
    if (isOk(given)) tell("IDENTIFIER_ADD_TO_EMPLOYEE_OK", id, employeeId);
    // Somebody has removed it meanwhile.
    else if (given.status === "ERROR_INVALID_DATA") tell("IDENTIFIER_ADD_TO_EMPLOYEE_ERROR", id, null);
    else throw given;
  }
  for (const id of others) {
    unwrap(await models.Identifier.deleteWorkerToIdentifier(id));
    tell("IDENTIFIER_DELETE_EMPLOYEE_OK", id, employeeId);
  }
}

/** Moves somebody into these departments, out of all others. */
export async function connectWorkerToDepartment(
  models: Models,
  employeeId: number,
  departments: readonly number[],
  login: string,
): Promise<void> {
  const { Department, DepartmentsHasEmployee } = models;
  const note = (key: string, data: unknown) => __ResponseAction.employeeLog(key, data, login, employeeId);
  const left = await DepartmentsHasEmployee.table.delete({ employeeId });
  if (left > 0) note("EMPLOYEE_DEPARTMENTS_REMOVED_OK", left);
  const known = await Department.table.ids({ where: { id: [...departments] } });
  for (const departmentsId of departments)
    if (known.includes(departmentsId))
      note(
        "EMPLOYEE_DEPARTMENT_ADD_OK",
        await DepartmentsHasEmployee.table.insert({ employeeId, departmentsId }),
      );
    else note("EMPLOYEE_DEPARTMENT_ADD_ERROR", { departmentsId });
}
