import { isOutage } from "../../models/database/outage.ts";
import type { IdentifierRecord } from "../../models/identifier.ts";
import type { Models } from "../../models/registry.ts";
import { type BasicResponse, failure, isOk } from "../../utils/response.ts";
import { __ResponseAction } from "../global.ts";
import { setting } from "../settings.ts";
import { EventType } from "../vantel_event_info.ts";
import { instantOf } from "./instant.ts";
import { log } from "./log.ts";
import type { IncomingEvent, Presented } from "./types.ts";

const NO_CARD = /^0*$/;
const nobody: Presented = { identId: null, emploeeProps: null };

/**
 * A card has changed hands since an event only if that is older: the clock of a door may be 10 seconds behind, and its journal
 * takes some to be read.
 */
const FRESH_MS = 20_000;

/**
 * Finds who held a card then; `refusal` tells why there is nobody. A card that nobody knows is added, if the settings
 * allow it.
 */
export async function checkInHolder(
  models: Models,
  event: IncomingEvent & { code: string },
): Promise<Presented & { refusal?: BasicResponse }> {
  const { code } = event;
  const found = await lookUp(models, code);
  if (isOk(found)) return checkInEmploee(models, found.data, event);
  if (!isAddingAllowed()) return { ...nobody, refusal: found };
  const added = await addIdentifierToSystem(models, code);
  if (isOk(added)) return checkInEmploee(models, added.data, event);
  log.journal("CHECKIN_CODE", "IDENTIFIER_AUTO_ADD_ERROR", because(added));
  return { ...nobody, refusal: added };
}

/**
 * Finds the card of an event that needs none. Its holder counts only when the controller didn't know the card: all
 * other events say nothing about him.
 */
export async function findCard(
  models: Models,
  event: IncomingEvent,
  description: string,
): Promise<Presented> {
  const { code, type } = event;
  if (code === null) return nobody;
  const found = await lookUp(models, code);
  if (isOk(found)) {
    const isRefused = type.code === EventType.EVENT_KEY_NOT_FOUND && !NO_CARD.test(code);
    const { emploeeProps } = isRefused ? await checkInEmploee(models, found.data, event) : nobody;
    return { identId: found.data.id, emploeeProps };
  }
  if (!isAddingAllowed()) return nobody;
  const added = await addIdentifierToSystem(models, code);
  const subModule = "EVENT_ENVOKED_WITHOUT_EMPLOYEE_HANDLER";
  if (!isOk(added)) {
    log.journal(subModule, "IDENTIFIER_ADD_TO_DB_ERROR", because(added));
    return nobody;
  }
  const { id } = added.data;
  __ResponseAction.identifierLog("IDENTIFIER_ADD_OK", added.data, id, "core", null);
  log.journal(subModule, "IDENTIFIER_ADD_TO_DB_OK", description);
  return { identId: id, emploeeProps: null };
}

async function lookUp({ Identifier }: Models, code: string) {
  const found = await Identifier.checkinCode(code);
  if (!isOk(found) && found.status !== "ERROR_NOT_FOUND") throw found;
  return found;
}

async function checkInEmploee(models: Models, card: IdentifierRecord, event: IncomingEvent) {
  const { employeeId, hasChangedHands } = await holderOf(models, card, event);
  const presented = { identId: card.id, identProps: { ...card, employeeId }, hasChangedHands };
  if (!employeeId) {
    const refusal = failure("ERROR_ACCESS_DENIED", "Identifier is not assigned to an employee.");
    return { ...presented, emploeeProps: null, refusal };
  }
  const { Employee } = models;
  const employee = answered(
    await (hasChangedHands ? Employee.readData(employeeId) : Employee.checkInCode(employeeId, card.id)),
  );
  if (isOk(employee)) return { ...presented, emploeeProps: employee.data };
  return { ...presented, emploeeProps: null, refusal: employee };
}

/** A journal that was read late tells of people who have given their cards back since. */
async function holderOf({ IdentifierLog }: Models, card: IdentifierRecord, event: IncomingEvent) {
  const instant = instantOf(event);
  if (!event.isMisdated && Date.now() - instant > FRESH_MS) return IdentifierLog.holderAt(card, instant);
  return { employeeId: card.employeeId, hasChangedHands: false };
}

async function addIdentifierToSystem({ Identifier }: Models, number: string) {
  const validFrom = Date.now();
  const added = await Identifier.createByProps({
    number,
    active: setting("idtnf_def_act_state") === true,
    validFrom,
    validTo: validFrom + Number(setting("idtnf_def_period")),
  });
  return answered(added);
}

/** That nobody could be asked makes no stranger of anybody: the event is tried again. */
function answered<T>(result: BasicResponse<T>): BasicResponse<T> {
  if (isOutage(result)) throw result;
  return result;
}

function isAddingAllowed(): boolean {
  return Boolean(setting("auto_add_unknown_id") ?? process.env.AUTO_ADD_UNKNOWN_ID);
}

function because({ status, message }: BasicResponse): string {
  return `  STATUS: [${status}]  MESSAGE: [${message}]`;
}
