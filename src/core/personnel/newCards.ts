import type { IdentifierRow } from "../../models/identifier.ts";
import type { Models } from "../../models/registry.ts";
import { attempt, type BasicResponse, isOk, ok, unwrap } from "../../utils/response.ts";
import type { ImportLog } from "./importLog.ts";
import type { LeftOut } from "./importReport.ts";
import type { CardRecord } from "./workerRecord.ts";

/** A card that somebody doesn't get. */
type RefusedCard = Omit<LeftOut, "name">;

/**
 * Gives somebody who is being added the cards of a file, and answers those that can't be given. One that is stored already
 * stays with whoever has it.
 */
export async function attachIdentifiersToWorker(
  models: Models,
  employeeId: number,
  { new: cards }: { new: readonly CardRecord[] },
  log: ImportLog,
): Promise<RefusedCard[]> {
  const refused: RefusedCard[] = [];
  for (const card of cards) {
    const given = await give(models, card, employeeId);
    if (!isOk(given)) {
      refused.push(refusalOf(card, given, employeeId, log));
      continue;
    }
    const { id, number } = given.data;
    log.person(employeeId, "EMPLOYEE_IDENTIFIER_ADD_OK", given.data);
    log.card(id, "INDENTIFIER_ADD_OK", given.data);
    log.journal("INDENTIFIER_ADD_OK", { "IDENTIFIER NUMBER": number });
    log.journal("EMPLOYEE_IDENTIFIER_ADD_OK", { "IDENTIFIER NUMBER": number, "EMPLOYEE ID": employeeId });
    log.card(id, "EMPLOYEE_IDENTIFIER_ADD_OK", { id, employeeId }, employeeId);
  }
  return refused;
}

/** A card that the database refuses mustn't keep its holder out. */
function give(
  { Identifier, connection }: Models,
  card: CardRecord,
  employeeId: number,
): Promise<BasicResponse<IdentifierRow>> {
  return attempt(() =>
    connection.part(async () => {
      // Somebody else can have the id that a file names.
      const created = unwrap(await Identifier.createIdentifier({ ...card, employeeId: null }));
      unwrap(await Identifier.connectWorker(created.id, employeeId));
      return ok("The card is given", created);
    }),
  );
}

function refusalOf(
  card: CardRecord,
  { status, message }: BasicResponse,
  holder: number,
  log: ImportLog,
): RefusedCard {
  const { number, pinCode } = card;
  log.person(holder, "EMPLOYEE_IDENTIFIER_ADD_ERROR", card);
  const isKnown = status === "ERROR_ALREADY_EXIST";
  // The reason can quote a PIN that is no number.
  const details = pinCode ? message.replaceAll(String(pinCode), "...") : message;
  log.journal(isKnown ? "INDENTIFIER_ADD_ERROR_ALREADY_EXIST" : "INDENTIFIER_ADD_ERROR", {
    "IDENTIFIER NUMBER": number,
    MESSAGE: details,
  });
  if (isKnown) return { card: number, reason: "knownCard" };
  const isWrong = status === "ERROR_INVALID_PARAMETER";
  return { card: String(number), ...(isWrong ? { reason: "wrongCard" } : { reason: "invalid", details }) };
}
