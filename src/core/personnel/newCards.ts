import type { IdentifierRow } from "../../models/identifier.ts";
import { models } from "../../models/index.ts";
import { isOk } from "../../utils/response.ts";
import type { ImportLog } from "./importLog.ts";
import type { LeftOut } from "./importReport.ts";
import type { CardRecord } from "./workerRecord.ts";

/** A card that somebody doesn't get. */
type RefusedCard = Omit<LeftOut, "name">;

/**
 * Gives somebody who is new the cards of a file, and answers those that can't be given. One that is stored already stays with
 * whoever has it.
 */
export async function attachIdentifiersToWorker(
  employeeId: number,
  { new: cards }: { new: readonly CardRecord[] },
  log: ImportLog,
): Promise<RefusedCard[]> {
  const created: IdentifierRow[] = [];
  const refused: RefusedCard[] = [];
  for (const card of cards) {
    const row = await create(card, employeeId, log);
    if ("reason" in row) refused.push(row);
    else created.push(row);
  }
  if (created.length === 0) return refused;
  const holder = await models.Employee.readData(employeeId);
  if (!isOk(holder)) {
    const reason = { "EMPLOYEE ID": employeeId, MESSAGE: holder.message };
    log.journal("EMPLOYEE_IDENTIFIERS_GET_ERROR", reason);
    log.journal("EMPLOYEE_IDENTIFIERS_UPDATE_ERROR", reason);
    return [...refused, ...created.map(({ number }) => notGiven(number, holder.message))];
  }
  const held = new Set(holder.data.identifiers.map(({ id }) => id));
  for (const { id, number } of created.filter(({ id }) => !held.has(id))) {
    const given = await models.Identifier.connectWorker(id, employeeId);
    if (isOk(given)) {
      const link = { "IDENTIFIER NUMBER": number, "EMPLOYEE ID": employeeId };
      log.journal("EMPLOYEE_IDENTIFIER_ADD_OK", link);
      log.card(id, "EMPLOYEE_IDENTIFIER_ADD_OK", { id, employeeId }, employeeId);
    } else {
      log.card(id, "EMPLOYEE_IDENTIFIER_ADD_ERROR", { id, employeeId });
      refused.push(notGiven(number, given.message));
    }
  }
  return refused;
}

function notGiven(card: string, details: string): RefusedCard {
  return { card, reason: "invalid", details };
}

/** The card is nobody's yet. */
async function create(
  card: CardRecord,
  holder: number,
  log: ImportLog,
): Promise<IdentifierRow | RefusedCard> {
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
  // The reason can quote a PIN that is no number.
  const MESSAGE = pinCode ? result.message.replaceAll(String(pinCode), "...") : result.message;
  const isKnown = result.status === "ERROR_ALREADY_EXIST";
  log.journal(isKnown ? "INDENTIFIER_ADD_ERROR_ALREADY_EXIST" : "INDENTIFIER_ADD_ERROR", {
    "IDENTIFIER NUMBER": number,
    MESSAGE,
  });
  if (isKnown) return { card: number, reason: "knownCard" };
  if (result.status === "ERROR_INVALID_PARAMETER") return { card: String(number), reason: "wrongCard" };
  return notGiven(number, MESSAGE);
}
