import { RowState } from "../models/database/removal.ts";
import type { EmployeeRow } from "../models/employee.ts";
import type { IdentifierRecord } from "../models/identifier.ts";
import type { Models } from "../models/registry.ts";
import { isOk } from "../utils/response.ts";
import { __ResponseAction } from "./global.ts";
import { because, labelled, type Outcome, Refusal } from "./outcome.ts";
import type { MessageKey } from "./systemLogMessage.ts";

export interface LendingTerms {
  /** Epoch milliseconds. */
  validFrom: number;
  validTo: number;
  /** Whether the card is switched off once its holder leaves. */
  isActiveInTheZone: boolean;
}

/** Whoever gets a card. */
export type Holder = Pick<EmployeeRow, "id" | "isGuest">;

const holders = {
  guest: { done: "IDENTIFIER_ADD_TO_GUEST_OK", failed: "IDENTIFIER_ADD_TO_GUEST_ERROR", label: "GUEST ID" },
  employee: {
    done: "IDENTIFIER_ADD_TO_EMPLOYEE_OK",
    failed: "IDENTIFIER_ADD_TO_EMPLOYEE_ERROR",
    label: "Employee ID",
  },
} as const;

/**
 * The cards that are lent to visitors, and to those who forgot theirs. Two people at two desks can have the same card in
 * hand, so one step comes after the other, and whoever is too late is refused: so are those who prolong or take back a card
 * that `shown`, whom their page names, doesn't have any more.
 */
export class GuestCards {
  constructor(
    private readonly models: Models,
    private readonly login: string,
  ) {}

  /** The holder may be entered on the spot. If that fails, the card stays as it was. */
  lend(id: number, terms: LendingTerms, findHolder: () => Promise<Holder>): Promise<Outcome> {
    return this.models.connection.alone(async () => {
      await this.checkUpdateIdentifier(id, terms);
      return this.connectToIdentifier(id, await findHolder());
    });
  }

  prolong(id: number, terms: LendingTerms, shown?: number): Promise<Outcome> {
    return this.models.connection.alone(async () => {
      const card = { ...(await this.read(id, "IDENTIFIER_NOT_GUEST_ERROR", shown)), ...terms };
      await this.store(card);
      return this.tell("GUEST_UPDATE_IDENTIFIER_OK", card, card.employeeId);
    });
  }

  takeBack(id: number, shown?: number): Promise<Outcome> {
    return this.models.connection.alone(async () => {
      const lent = await this.read(id, "GUEST_ID_NOT_GUEST_ERROR", shown);
      const back = { employeeId: null, active: RowState.OFF, validTo: Date.now(), isActiveInTheZone: false };
      const card = { ...lent, ...back };
      await this.store(card);
      const key = "GUEST_PICK_UP_IDENTIFIER_OK";
      __ResponseAction.employeeLog(key, { id: lent.employeeId }, this.login, lent.employeeId);
      return this.tell(key, card, lent.employeeId);
    });
  }

  /** Switches a free card on for its next holder. */
  private async checkUpdateIdentifier(id: number, terms: LendingTerms): Promise<void> {
    const { Identifier } = this.models;
    const stored = await Identifier.read(id);
    if (!isOk(stored)) throw new Refusal({ key: "IDENTIFIER_GET_ERROR_NOT_FOUND" });
    if (stored.data.employeeId !== null) throw new Refusal({ key: "IDENTIFIER_OCCUPIED_BY_ANOTHER_ERROR" });
    if (!stored.data.isGuest) throw new Refusal({ key: "IDENTIFIER_NOT_GUEST_ERROR" });
    const { validFrom, validTo, isActiveInTheZone } = terms;
    const card = { ...stored.data, validFrom, validTo, isActiveInTheZone, active: RowState.ON };
    const updated = await Identifier.updateIdentifierInfo(id, card);
    if (!isOk(updated)) throw new Refusal({ key: "IDENTIFIER_UPDATE_ERROR" });
    __ResponseAction.identifierLog("IDENTIFIER_UPDATE_OK", card, id, this.login, null);
  }

  private async connectToIdentifier(id: number, { id: employeeId, isGuest }: Holder): Promise<Outcome> {
    const { done, failed, label } = isGuest ? holders.guest : holders.employee;
    const given = await this.models.Identifier.connectWorker(id, employeeId);
    if (!isOk(given)) throw new Refusal({ key: failed });
    __ResponseAction.identifierLog(done, { employeeId }, id, this.login, employeeId);
    if (!isGuest) __ResponseAction.employeeLog(done, { identifierId: id }, this.login, employeeId);
    return { key: done, details: labelled({ "Identifier ID": id, [label]: employeeId }) };
  }

  private async read(id: number, otherwise: MessageKey, shown?: number): Promise<IdentifierRecord> {
    const read = await this.models.Identifier.read(id);
    if (!isOk(read)) throw new Refusal({ key: "IDENTIFIER_GET_ERROR_NOT_FOUND", details: because(read) });
    if (!read.data.isGuest) throw new Refusal({ key: otherwise });
    if (shown !== undefined && shown !== read.data.employeeId)
      throw new Refusal({ key: "RECORD_UPDATE_ERROR_OUTDATED", details: labelled({ "Identifier ID": id }) });
    return read.data;
  }

  private async store(card: IdentifierRecord): Promise<void> {
    // The owner 0 stands for nobody, and none at all for no change.
    const info = { ...card, employeeId: card.employeeId ?? 0 };
    const updated = await this.models.Identifier.updateIdentifierInfo(card.id, info);
    if (!isOk(updated)) throw new Refusal({ key: "IDENTIFIER_UPDATE_ERROR", details: because(updated) });
  }

  private tell(key: MessageKey, card: IdentifierRecord, holder: number | null): Outcome {
    __ResponseAction.identifierLog(key, card, card.id, this.login, holder);
    return { key, details: labelled({ "Identifier ID": card.id }) };
  }
}
