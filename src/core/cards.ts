/*
 * Carries out changes to cards on behalf of one login and answers with an outcome: a message key,
 * details and sometimes data. The work is done by the `Identifier` model; this code picks the key
 * for the result and writes it to the history through `note` or `__ResponseAction`. Failures leave
 * in two ways, which callers must both expect: some methods return an outcome with an error key,
 * while `setActive` and `restore` throw a `Refusal`. `update` is the most involved, as it checks
 * the new owner and the age of the editor's data before it writes.
 */
import { isOutdated, type Opened } from "../models/database/outdated.ts";
import { RowState } from "../models/database/removal.ts";
import type { PageQuery } from "../models/database/table.ts";
import type { ShortRecord } from "../models/employee/queries.ts";
import type { IdentifierInfo, NewIdentifier } from "../models/identifier.ts";
import type { Models } from "../models/registry.ts";
import { BasicResponseFromError, isOk, unwrap } from "../utils/response.ts";
import { tableViews } from "./cards/views.ts";
import { __ResponseAction } from "./global.ts";
import { ModuleLog } from "./moduleLog.ts";
import { answerTo, because, labelled, type Outcome, Refusal, reasonOf } from "./outcome.ts";
import type { MessageKey } from "./systemLogMessage.ts";

/** What the editor of cards sends. The owner 0 stands for nobody. */
type SentCard = IdentifierInfo & { employeeId: number };

/** Owners are looked up by the system. */
const system = new ModuleLog("IDENTIFIER");

/**
 * Keeps the cards of the site, for whoever is logged in. The history of a card names each change by the message that
 * answers it.
 */
export class Cards {
  constructor(
    private readonly models: Models,
    private readonly login: string,
  ) {}

  add(card: NewIdentifier & { employeeId: number }): Promise<Outcome> {
    // The editor's 0 becomes null, the value by which the views find cards without an owner.
    const employeeId = card.employeeId > 0 ? card.employeeId : null;
    return this.insert({ ...card, employeeId }, "IDENTIFIER_ADD_OK");
  }

  /** A guest card stays switched off until it is lent. */
  addGuestCard(card: Pick<NewIdentifier, "number" | "identifierTypeId">): Promise<Outcome> {
    return this.insert({ ...card, active: RowState.OFF, isGuest: true }, "IDENTIFIER_GUEST_ADD_OK");
  }

  /** A refusal stands in the histories, too, of the card and of whoever was to get it. */
  async update(id: number, card: SentCard, opened: Opened): Promise<Outcome> {
    const { employeeId } = card;
    // The catch turns whatever is thrown inside into an outcome, so the two log calls below run
    // for failures as well, and the caller gets a returned refusal, not a thrown one.
    const outcome = await this.models.connection.alone(() => this.change(id, card, opened)).catch(refusalOf);
    // Refusals from `findOwner` bring the system's user along, and that name then stands in the
    // histories in place of the login.
    const { key, user = this.login } = outcome;
    __ResponseAction.employeeLog(key, card, user, employeeId);
    __ResponseAction.identifierLog(key, card, id, user, employeeId);
    return outcome;
  }

  async setActive(id: number, isActive: boolean): Promise<Outcome> {
    const { Identifier } = this.models;
    const switched = await (isActive ? Identifier.activate(id) : Identifier.disactive(id));
    // Thrown before `note`, so a failed switch adds no line to the history here.
    if (!isOk(switched))
      throw new Refusal({ key: "IDENTIFIER_STAT_UPDATE_ERROR", details: because(switched) });
    // Taken from the stored row that the model hands back, not from the argument, so the history
    // shows what was really saved.
    const { active, employeeId } = switched.data;
    const key = isActive ? "IDENTIFIER_STAT_ACTIVE_UPDATE_OK" : "IDENTIFIER_STAT_DISABLED_UPDATE_OK";
    this.note(key, { id, active }, id, employeeId);
    return { key, details: about(id) };
  }

  /** The card keeps its history, until it is deleted for good. */
  async remove(id: number): Promise<Outcome> {
    const removed = await this.models.Identifier.deleteIdentifier(id);
    const outcome = answerTo(removed, {
      OK: ["IDENTIFIER_DELETE_OK", about(id)],
      ERROR: ["IDENTIFIER_DELETE_ERROR", about(id) + because(removed)],
    });
    // Noted whether or not the removal worked; the key tells which.
    this.note(outcome.key, { id }, id);
    return outcome;
  }

  async restore(id: number, comment: string): Promise<Outcome> {
    const restored = await this.models.Identifier.restore(id);
    const key = isOk(restored) ? "IDENTIFIER_RESTORE_OK" : "IDENTIFIER_RESTORE_ERROR";
    // Stands before the throw, so that a failed attempt and its comment get into the history too.
    this.note(key, { id, comment }, id);
    if (!isOk(restored)) throw new Refusal({ key, details: because(restored) });
    return { key, details: labelled({ "IDENTIFIER ID": id, COMMENT: comment }) };
  }

  /**
   * Unlike `remove`, writes nothing to the card's history, and returns its failure.
   */
  async deleteForGood(id: number): Promise<Outcome> {
    const deleted = await this.models.Identifier.fullDeleteIdentifire(id);
    if (isOk(deleted)) return { key: "IDENTIFIER_DELETE_OK", details: about(id) };
    return { key: "IDENTIFIER_DELETE_ERROR", details: because(deleted) + about(id) };
  }

  /** Reads a page of the table of cards. */
  list(page: PageQuery, view: string) {
    // `where` comes after the spread and so replaces any condition in the page query. An unknown
    // view gives undefined, which means no condition.
    return this.models.Identifier.readOnParameter({ ...page, where: tableViews.get(view) });
  }

  /**
   * Shared by both ways of adding. Failures are returned with null as data and aren't noted; only
   * a stored card gets a line, under the key in `done`.
   */
  private async insert(card: NewIdentifier, done: MessageKey): Promise<Outcome> {
    const added = await this.models.Identifier.createIdentifier(card);
    if (added.status === "ERROR_ALREADY_EXIST") {
      const details = labelled({ STATUS: added.status });
      return { key: "INDENTIFIER_ADD_ERROR_ALREADY_EXIST", details, data: null };
    }
    if (!isOk(added))
      return { key: "IDENTIFIER_GUEST_ADD_ERROR", details: labelled(reasonOf(added)), data: null };
    // PINs never leave the server.
    const { pinCode, ...record } = added.data;
    this.note(done, record, record.id, record.employeeId);
    return { key: done, details: ` Identifier id: ${record.id}`, data: record };
  }

  /** Whoever gets the card can't be removed before it is stored. */
  private async change(id: number, card: SentCard, opened: Opened): Promise<Outcome> {
    const { Identifier } = this.models;
    const { employeeId } = card;
    // Looked up before anything is written, because `findOwner` throws for an owner who is missing
    // or removed. The 0 for nobody skips the lookup.
    const owner = employeeId === 0 ? undefined : await this.findOwner(employeeId);
    const stored = unwrap(await Identifier.read(id));
    // Returned before the update, so a card that has changed since the editor opened it is left as
    // it is.
    if (isOutdated(stored, opened)) return { key: "RECORD_UPDATE_ERROR_OUTDATED", details: about(id) };
    unwrap(await Identifier.updateIdentifierInfo(id, card));
    // A stored null becomes 0, the editor's sign for nobody; otherwise a card that stays without
    // an owner would look as if it had changed hands.
    const former = stored.employeeId ?? 0;
    const given = owner?.isGuest ? "IDENTIFIER_ADD_TO_GUEST_OK" : "IDENTIFIER_ADD_TO_EMPLOYEE_OK";
    // With a former owner 5 and a new owner 7, the history gets a line for 5 losing the card and
    // one for 7 getting it, and then the line that `update` adds. From 5 to 0 only the loss is
    // noted, from 0 to 7 only the gain.
    if (former !== employeeId) {
      if (former) this.note("IDENTIFIER_DELETE_EMPLOYEE_OK", { ...card, employeeId: former }, id, former);
      if (employeeId) this.note(given, card, id, employeeId);
    }
    return { key: "IDENTIFIER_UPDATE_OK", details: about(id) };
  }

  private async findOwner(id: number): Promise<ShortRecord> {
    const { user } = system;
    const read = await this.models.Employee.readShortData(id);
    // A failed read and an empty list both leave `owner` undefined and end in the refusal below.
    const [owner] = isOk(read) ? read.data : [];
    if (!owner) {
      const unknown = answerTo(read, {
        ERROR: ["EMPLOYEES_GET_ERROR", because(read)],
        ERROR_NOT_FOUND: "EMPLOYEES_GET_ERROR_NOT_FOUND",
      });
      throw new Refusal({ ...unknown, user });
    }
    if (owner.state === RowState.REMOVED)
      throw new Refusal({ key: "IDENTIFIER_UPDATE_ERROR_THIS_EMPLOYEE_DELETE", user });
    system.journal("IDENTIFIER_UPDATE", "EMPLOYEE_GET_OK");
    return owner;
  }

  private note(key: MessageKey, data: unknown, id: number, employeeId: number | null = null): void {
    __ResponseAction.identifierLog(key, data, id, this.login, employeeId);
  }
}

/** Why a card isn't changed. */
function refusalOf(caught: unknown): Outcome {
  if (caught instanceof Refusal) return caught.outcome;
  return { key: "IDENTIFIER_UPDATE_ERROR", details: because(new BasicResponseFromError(caught)) };
}

function about(id: number): string {
  return labelled({ "Identifier ID": id });
}
