import type { IdentifierRow } from "../../models/identifier.ts";
import { models } from "../../models/index.ts";
import { isOk } from "../../utils/response.ts";
import type { ImportLog } from "./importLog.ts";
import type { CardRecord } from "./workerRecord.ts";

/** Gives somebody who is new the cards of a file. One that is stored already stays with whoever has it. */
export async function attachIdentifiersToWorker(
  employeeId: number,
  { new: cards }: { new: readonly CardRecord[] },
  log: ImportLog,
): Promise<void> {
  const created: IdentifierRow[] = [];
  for (const card of cards) {
    const row = await create(card, employeeId, log);
    if (row) created.push(row);
  }
  if (created.length === 0) return;
  const holder = await models.Employee.readData(employeeId);
  if (!isOk(holder)) {
    const reason = { "EMPLOYEE ID": employeeId, MESSAGE: holder.message };
    log.journal("EMPLOYEE_IDENTIFIERS_GET_ERROR", reason);
    log.journal("EMPLOYEE_IDENTIFIERS_UPDATE_ERROR", reason);
    return;
  }
  const held = new Set(holder.data.identifiers.map(({ id }) => id));
  for (const { id, number } of created.filter(({ id }) => !held.has(id)))
    if (isOk(await models.Identifier.connectWorker(id, employeeId))) {
      const link = { "IDENTIFIER NUMBER": number, "EMPLOYEE ID": employeeId };
      log.journal("EMPLOYEE_IDENTIFIER_ADD_OK", link);
      log.card(id, "EMPLOYEE_IDENTIFIER_ADD_OK", { id, employeeId }, employeeId);
    } else log.card(id, "EMPLOYEE_IDENTIFIER_ADD_ERROR", { id, employeeId });
}

/** The card is nobody's yet. */
async function create(card: CardRecord, holder: number, log: ImportLog): Promise<IdentifierRow | undefined> {
  const { number, pinCode } = card;
  // Somebody else can have the id that a file names.
  const result = await models.Identifier.createIdentifier({ ...card, employeeId: null });
  if (isOk(result)) {
    const { data: row } = result;
    log.person(holder, "EMPLOYEE_IDENTIFIER_ADD_OK", row);
    log.card(row.id, "INDENTIFIER_ADD_OK", row);
    log.journal("INDENTIFIER_ADD_OK", { "IDENTIFIER NUMBER": row.number });
    return row;
  }
  log.person(holder, "EMPLOYEE_IDENTIFIER_ADD_ERROR", card);
  const isKnown = result.status === "ERROR_ALREADY_EXIST";
  // The reason can quote a PIN that is no number.
  const MESSAGE = pinCode ? result.message.replaceAll(String(pinCode), "...") : result.message;
  log.journal(isKnown ? "INDENTIFIER_ADD_ERROR_ALREADY_EXIST" : "INDENTIFIER_ADD_ERROR", {
    "IDENTIFIER NUMBER": number,
    MESSAGE,
  });
  return undefined;
}
