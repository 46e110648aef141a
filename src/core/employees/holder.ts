import { RowState } from "../../models/database/removal.ts";
import type { Models } from "../../models/registry.ts";
import { isOk } from "../../utils/response.ts";
import { __ResponseAction } from "../global.ts";
import type { Holder } from "../guestCards.ts";
import { Refusal } from "../outcome.ts";
import type { MessageKey } from "../systemLogMessage.ts";
import { connectWorkerToDepartment } from "./belongings.ts";

/* Who gets a guest card. These steps belong into the transaction that lends it: a refusal is thrown. */

/** A visitor who is entered on the spot, or one on file. */
export type Guest =
  | { argument: "add-guest"; fullName: string; documentNumber?: string | null; idDepartment: number }
  | { argument: "select-guest"; idGuest: number };

export async function createUpdateGuest(models: Models, guest: Guest, login: string): Promise<Holder> {
  if (guest.argument === "select-guest") {
    const known = await find(models, guest.idGuest, "GUEST_GET_ERROR_NOT_FOUND");
    if (!known.isGuest) throw new Refusal({ key: "GUEST_ID_NOT_GUEST_ERROR" });
    return known;
  }
  const { fullName, documentNumber: personalNumber, idDepartment } = guest;
  const person = { fullName, personalNumber, state: RowState.ON, isGuest: true };
  const added = await models.Employee.add({ ...person, accessTypeSource: "department" });
  if (!isOk(added)) {
    const isInvalid = added.status === "ERROR_INVALID_DATA";
    throw new Refusal({ key: isInvalid ? "GUEST_ADD_ERROR_INVALID_DATA" : "GUEST_ADD_ERROR" });
  }
  const { id } = added.data;
  __ResponseAction.employeeLog("GUEST_ADD_OK", person, login, id);
  if (idDepartment > 0) await connectWorkerToDepartment(models, id, [idDepartment], login);
  return added.data;
}

export async function findEmployee(models: Models, id: number): Promise<Holder> {
  const employee = await find(models, id, "EMPLOYEE_GET_ERROR_NOT_FOUND");
  if (employee.isGuest) throw new Refusal({ key: "EMPLOYEE_ID_NOT_EMPLOYEE_ERROR" });
  return employee;
}

/** A page that was opened earlier still offers whoever has been removed since. */
async function find(models: Models, id: number, otherwise: MessageKey): Promise<Holder> {
  const found = await models.Employee.readData(id);
  if (!isOk(found) || found.data.state === RowState.REMOVED) throw new Refusal({ key: otherwise });
  return found.data;
}
