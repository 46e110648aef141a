/*
 * Lends a guest card in steps that a caller puts together. `checkUpdateIdentifier` makes sure that
 * the card is free and sets its terms, `createUpdateGuest` or `findEmployee` yields the holder,
 * and `connectToIdentifier` joins the two and answers the outcome to report. The card has to be
 * checked before it is connected, since the last step does not look at its owner itself. Each
 * refusal carries the key of the message that explains it.
 */
import { RowState } from "../../models/database/removal.ts";
import type { EmployeeRow } from "../../models/employee.ts";
import { models } from "../../models/index.ts";
import { isOk } from "../../utils/response.ts";
import { __ResponseAction } from "../global.ts";
import { labelled, type Outcome, Refusal } from "../outcome.ts";
import { connectWorkerToDepartment } from "./belongings.ts";

/* A free guest card goes to somebody, for a time. These steps belong into one transaction: a refusal is thrown. */

export interface LendingTerms {
  /** Epoch milliseconds. */
  validFrom: number;
  validTo: number;
  /** Whether the card is switched off once its holder leaves. */
  isActiveInTheZone: boolean;
}

/** A visitor who is entered on the spot, or one on file. */
export type Guest =
  | { argument: "add-guest"; fullName: string; documentNumber?: string | null; idDepartment: number }
  | { argument: "select-guest"; idGuest: number };

/**
 * As much of a person as the last step needs: the id to connect, and the kind that picks the
 * messages.
 */
type Holder = Pick<EmployeeRow, "id" | "isGuest">;

/** Switches the card on for its next holder. */
export async function checkUpdateIdentifier(id: number, terms: LendingTerms, login: string): Promise<void> {
  const stored = await models.Identifier.read(id);
  if (!isOk(stored)) throw new Refusal({ key: "IDENTIFIER_GET_ERROR_NOT_FOUND" });
  // Tested before the kind of card, so an occupied card that is no guest card is reported as
  // occupied.
  if (stored.data.employeeId !== null) throw new Refusal({ key: "IDENTIFIER_OCCUPIED_BY_ANOTHER_ERROR" });
  if (!stored.data.isGuest) throw new Refusal({ key: "IDENTIFIER_NOT_GUEST_ERROR" });
  const { validFrom, validTo, isActiveInTheZone } = terms;
  // The stored columns are passed on as they were read; only the terms and `active` are replaced.
  const card = { ...stored.data, validFrom, validTo, isActiveInTheZone, active: RowState.ON };
  const updated = await models.Identifier.updateIdentifierInfo(id, card);
  if (!isOk(updated)) throw new Refusal({ key: "IDENTIFIER_UPDATE_ERROR" });
  // The owner is null, as the card belongs to nobody until `connectToIdentifier` has run.
  __ResponseAction.identifierLog("IDENTIFIER_UPDATE_OK", card, id, login, null);
}

/**
 * Somebody on file is answered as stored, without any write; a new visitor is added and logged
 * first.
 */
export async function createUpdateGuest(guest: Guest, login: string): Promise<Holder> {
  if (guest.argument === "select-guest") {
    const known = await models.Employee.readData(guest.idGuest);
    if (!isOk(known)) throw new Refusal({ key: "GUEST_GET_ERROR_NOT_FOUND" });
    // Guests and employees are read through the same model, so an id that exists may still be an
    // employee's.
    if (!known.data.isGuest) throw new Refusal({ key: "GUEST_ID_NOT_GUEST_ERROR" });
    return known.data;
  }
  const { fullName, documentNumber: personalNumber, idDepartment } = guest;
  // Kept apart from `accessTypeSource` because this object is also what the log records.
  const person = { fullName, personalNumber, state: RowState.ON, isGuest: true };
  const added = await models.Employee.add({ ...person, accessTypeSource: "department" });
  if (!isOk(added)) {
    // Only invalid input gets a message of its own; every other failure shares the general one.
    const isInvalid = added.status === "ERROR_INVALID_DATA";
    throw new Refusal({ key: isInvalid ? "GUEST_ADD_ERROR_INVALID_DATA" : "GUEST_ADD_ERROR" });
  }
  const { id } = added.data;
  __ResponseAction.employeeLog("GUEST_ADD_OK", person, login, id);
  if (idDepartment > 0) await connectWorkerToDepartment(id, [idDepartment], login);
  return added.data;
}

/**
 * The counterpart of `select-guest`: here it is a guest who is refused.
 */
export async function findEmployee(id: number): Promise<Holder> {
  const employee = await models.Employee.readData(id);
  if (!isOk(employee)) throw new Refusal({ key: "EMPLOYEE_GET_ERROR_NOT_FOUND" });
  if (employee.data.isGuest) throw new Refusal({ key: "EMPLOYEE_ID_NOT_EMPLOYEE_ERROR" });
  return employee.data;
}

/**
 * `as const` keeps the keys as literal types, so that they fit where a message key is asked for.
 */
const keys = {
  guest: { given: "IDENTIFIER_ADD_TO_GUEST_OK", kept: "IDENTIFIER_ADD_TO_GUEST_ERROR", label: "GUEST ID" },
  employee: {
    given: "IDENTIFIER_ADD_TO_EMPLOYEE_OK",
    kept: "IDENTIFIER_ADD_TO_EMPLOYEE_ERROR",
    label: "Employee ID",
  },
} as const;

export async function connectToIdentifier(
  id: number,
  { id: employeeId, isGuest }: Holder,
  login: string,
): Promise<Outcome> {
  const { given, kept, label } = isGuest ? keys.guest : keys.employee;
  // Whatever the failure was, the operator is told only that the card was not given.
  if (!isOk(await models.Identifier.connectWorker(id, employeeId))) throw new Refusal({ key: kept });
  __ResponseAction.identifierLog(given, { employeeId }, id, login, employeeId);
  // An employee gets an entry in their own log besides that of the card; a guest has only the
  // latter.
  if (!isGuest) __ResponseAction.employeeLog(given, { identifierId: id }, login, employeeId);
  // For card 3 and guest 7 the labelled pairs are "Identifier ID" 3 and "GUEST ID" 7.
  return { key: given, details: labelled({ "Identifier ID": id, [label]: employeeId }) };
}
