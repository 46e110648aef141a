/*
 * Creates, hands out, switches, edits and removes cards, and tells the rest of the program about
 * it. A change typically runs inside connection.save: it checks its input, writes to the table,
 * tells of the card by its id and raises the result as an event. Nothing is thrown for a refusal:
 * it comes back as a response with a status, often without an event. Removing has two stages,
 * since a removed card keeps its row and number until fullDeleteIdentifire finds it in no
 * controller. Reading is left to the base class.
 */
import { Op } from "sequelize";
import { IdentifierModeFlags } from "../core/vantelTypes.ts";
import { Log } from "../utils/logger.ts";
import { attempt, type BasicResponse, failure, ok } from "../utils/response.ts";
import { ChangeEvents, names } from "./database/changeEvents.ts";
import type { NewRow } from "./database/columns.ts";
import { errorFromModel, type Maybe, wrongIncomingData } from "./database/model.ts";
import { reduceModelResponse } from "./database/reduceModelResponse.ts";
import { notRemoved, RowState } from "./database/removal.ts";
import { defineTable } from "./database/table.ts";
import { type Columns, columns, type IdentifierRow } from "./identifier/columns.ts";
import { MAX_IDENTIFIER_BYTES_QTY, storedNumber } from "./identifier/number.ts";
import { IdentifierQueries } from "./identifier/queries.ts";

export type { IdentifierRow } from "./identifier/columns.ts";
export {
  columnsWithoutPin,
  type IdentifierRecord,
  type KnownNumber,
} from "./identifier/queries.ts";

/** Whether a card is switched on: also as a plain yes or no. */
type Activity = number | boolean | null;

/**
 * The table keeps the state as a number. A yes or no is let in here and turned into 1 or 0 before
 * it is stored.
 */
export type NewIdentifier = Omit<NewRow<Columns>, "active"> & { active?: Activity };

/** What a door or a controller's memory tells of a card. */
type ReadCard = Pick<NewIdentifier, "number" | "active" | "isGuest" | "validFrom" | "validTo"> &
  Pick<NewIdentifier, "identifierTypeId"> & { isFunctional?: boolean; isBlocking?: boolean };

/**
 * May name any column, but updateIdentifierInfo picks out a few and ignores the rest, such as the
 * number or the PIN.
 */
export type IdentifierInfo = Partial<Omit<IdentifierRow, "active">> & { active?: Activity };

const EM_MARINE_TYPE = 1;
/**
 * In milliseconds, as it is added to Date.now(): about 30.4 days.
 */
const ONE_MONTH_UTC = 2_629_743_000;

/**
 * CREATE, UPDATE and DELETE are raised with the whole result of a call, failures included. The
 * longer names are told with nothing but the card's id, and only after a change.
 */
const EventsAlias = names(
  "CREATE",
  "UPDATE",
  "DELETE",
  "IDENTIFIER_UPDATE",
  "IDENTIFIER_ASSIGN",
  "IDENTIFIER_UNASSIGN",
  "IDENTIFIER_DELETE",
);

/**
 * The level is read once, when the module is loaded.
 */
const log = new Log("identifier", process.env.MODELS_LOG_LEVEL);

/** The cards and other keys that controllers recognise. */
export class Identifier extends IdentifierQueries {
  static readonly definition = defineTable("Identifiers", columns, ["number"]);

  readonly EventsAlias = EventsAlias;
  /**
   * Keyed by the names above, so that a misspelt event doesn't compile.
   */
  readonly events = new ChangeEvents<keyof typeof EventsAlias>(this.models);

  /** Adds what an operator or an import describes. */
  createIdentifier(identifier: Maybe<NewIdentifier>): Promise<BasicResponse<IdentifierRow>> {
    // The two refusals below return before anything is raised, so listeners hear only of numbers
    // that could be stored or were there already.
    return this.table.connection.save(async () => {
      if (!identifier) return wrongIncomingData(identifier);
      const { active, length } = identifier;
      const number = storedNumber(identifier.number);
      if (!number) return wrongNumber();
      // C2448A has 6 digits and is stored with 12, so it counts as short and gets the full length.
      // A given length is replaced by the full one as well. Only a complete number without a
      // length keeps that field empty.
      const isShort = length || identifier.number.length < number.length;
      // The three fields behind the spread have to stay there, as they replace the raw values. A
      // missing state stays missing instead of becoming 0.
      const { row, isNew } = await this.insertOnce({
        ...this.table.ownFields(identifier),
        number,
        length: isShort ? MAX_IDENTIFIER_BYTES_QTY : length,
        active: active == null ? active : Number(active),
      });
      const result = isNew
        ? ok(`Create identifier done. ID:${row.id} Number:${row.number}`, row)
        : failure("ERROR_ALREADY_EXIST", `Identifiers already ${row.number} exists`, row);
      // Raised for a number that exists, too, with the failure and the stored row. Only a new card
      // is told of by its id.
      this.events.raise("CREATE", result);
      if (isNew) await this.tell("IDENTIFIER_UPDATE", row.id);
      return result;
    }, this.events.raiseFailure("CREATE"));
  }

  /** Adds a card that a door or a controller's memory has shown. It belongs to nobody yet. */
  createByProps(card: Maybe<ReadCard>): Promise<BasicResponse<IdentifierRow>> {
    return this.table.connection.save(async () => {
      if (!card) {
        log.error("Wrong incoming data");
        return wrongIncomingData(card);
      }
      const number = storedNumber(card.number);
      if (!number) {
        log.error(`Wrong incoming number code [${card.number}]`);
        return wrongNumber();
      }
      // If the number is known, the values built here are dropped and the stored card stays as it
      // was.
      const { row, isNew } = await this.insertOnce(rowOf(card, number));
      const result = isNew
        ? ok("Create identifier done", row)
        : failure("ERROR_ALREADY_EXIST", "Identifiers already exists", row);
      // Unlike createIdentifier, this raises CREATE alone and no IDENTIFIER_UPDATE.
      return this.events.raise("CREATE", result);
    }, reduceModelResponse);
  }

  /** Adds those of a controller's memory that nobody knows. Answers them all, also those that are stored already. */
  createAllByProps(cards: readonly ReadCard[]): Promise<BasicResponse<IdentifierRow[]>> {
    return this.table.connection.save(async () => {
      // Keyed by the stored form, so C2448A and 000000C2448A are one card, and the later of the
      // two wins. A number that can't be stored gets the empty key.
      const numbers = new Map(cards.map((card) => [storedNumber(card.number) ?? "", card]));
      // A single wrong number refuses the whole list, before anything is written.
      if (numbers.has("")) return wrongNumber();
      const known = await this.table.findAll({ number: [...numbers.keys()] });
      // What is left in the map afterwards is new. With C2448A stored, a list of C2448A, A1 and B2
      // inserts two rows and answers three.
      for (const { number } of known) numbers.delete(number);
      const created = await this.table.insertAll(
        Array.from(numbers, ([number, card]) => rowOf(card, number)),
      );
      for (const row of created) this.events.raise("CREATE", ok("Create identifier done", row));
      // The known ones come first, so the answer doesn't follow the order of the cards. Callers
      // have to match them by number.
      return ok("Create identifiers done", [...known, ...created]);
    }, reduceModelResponse);
  }

  /**
   * Hands a card to somebody, unless it was removed meanwhile: a lost one must not open doors again. For whoever holds it
   * already its record stays as it is, and the doors have nothing to do.
   */
  connectWorker(id: number, employeeId: number, isHeld = false): Promise<BasicResponse<number>> {
    return this.table.connection.save(async () => {
      // In SQL a comparison with NULL is never true, so cards without a state need a condition of
      // their own or they could not be handed out.
      const current = { [Op.or]: [{ active: null }, { active: notRemoved }] };
      // The state is checked by the update itself, which leaves no gap in which the card could be
      // removed.
      const changed = await this.table.update({ employeeId }, { id, ...current }, { silent: isHeld });
      // No row changed means that the card is unknown or removed. Nobody is told then.
      if (!changed)
        return failure("ERROR_INVALID_DATA", "Switch employeeId to identifier done with errors", changed);
      if (!isHeld) await this.tell("IDENTIFIER_ASSIGN", id);
      return this.events.raise("UPDATE", ok("Update employeeId to identifier done successfully", changed));
    }, errorFromModel);
  }

  /** Takes all cards back from somebody who is removed, and switches them off. */
  deleteWorker(employeeId: Maybe<number>): Promise<BasicResponse<number | undefined>> {
    return this.table.connection.save<number | undefined>(async () => {
      if (employeeId == null) return wrongIncomingData(employeeId);
      // The ids have to be read first: the update clears the very column by which these cards are
      // found, and afterwards nobody could say whom to tell of.
      const cards = await this.table.find({ columns: ["id"], where: { employeeId } });
      const released = { employeeId: null, active: RowState.OFF };
      const changed = await this.table.update(released, { id: cards.map(({ id }) => id) });
      for (const { id } of cards) await this.tell("IDENTIFIER_UNASSIGN", id);
      const done = "Delete employeeId to identifier done successfully";
      // Somebody without cards is no failure. The answer is then OK without data, and UPDATE is
      // raised all the same.
      return this.events.raise("UPDATE", changed ? ok(done, changed) : ok(done));
    }, reduceModelResponse);
  }

  /** Takes one card back. */
  deleteWorkerToIdentifier(id: number): Promise<BasicResponse<number>> {
    return this.table.connection.save(async () => {
      // Only the owner goes. The card keeps its state, unlike in deleteWorker, which switches it
      // off.
      const changed = await this.table.update({ employeeId: null }, { id });
      if (changed) await this.tell("IDENTIFIER_UNASSIGN", id);
      const result = changed
        ? ok("Delete employeeId to identifier done successfully", changed)
        : failure("ERROR_INVALID_DATA", "Delete employeeId to identifier done with errors", changed);
      return this.events.raise("UPDATE", result);
    }, reduceModelResponse);
  }

  /**
   * A removed card is refused here. It has to go through restore first, which leaves it switched
   * off.
   */
  activate(id: number): Promise<BasicResponse<IdentifierRow>> {
    return this.switchTo(RowState.ON, id, "Set activate state done successfully");
  }

  disactive(id: number): Promise<BasicResponse<IdentifierRow>> {
    return this.switchTo(RowState.OFF, id, "Set disactive state done successfully");
  }

  /** The card opens no door any more, but journals still name it. */
  deleteIdentifier(id: number): Promise<BasicResponse<number>> {
    return this.table.connection.save(async () => {
      // The row stays and keeps its number, so creating the same number again answers
      // ERROR_ALREADY_EXIST with this card.
      const changed = await this.table.update({ active: RowState.REMOVED, employeeId: null }, { id });
      if (changed) await this.tell("IDENTIFIER_DELETE", id);
      // Answers the id and not the number of changed rows, as restore does.
      const result = changed
        ? ok("Delete identifier successful", id)
        : failure("ERROR", "Error delete identifier", id);
      return this.events.raise("DELETE", result);
    }, reduceModelResponse);
  }

  /** Deletes a removed card for good, once no controller can hold it any more. */
  fullDeleteIdentifire(id: Maybe<number>): Promise<BasicResponse<undefined>> {
    return attempt(async () => {
      if (id == null) return wrongIncomingData(id);
      // The checks and the deletion share one transaction. Each refusal returns before the first
      // write, so there is nothing to undo.
      return this.table.connection.transaction(async () => {
        const failed = "Delete identifire done with errors.";
        const identifier = await this.table.findById(id);
        if (!identifier) return failure("ERROR_NOT_FOUND", `${failed} Not found in system`);
        // Any state but removed is refused, a missing one included.
        if (identifier.active !== RowState.REMOVED)
          return failure("ERROR_NOT_FOUND", `${failed} Not delet yet`);
        const { ControllerMemory, ControllerAction } = this.models;
        // Either table can still refer to the card, and one row in one of them is enough to
        // refuse.
        for (const { table } of [ControllerMemory, ControllerAction])
          if (await table.count({ identifierId: id }))
            return failure("ERROR_ALREADY_ASSIGNED", `${failed} Still in a controller`);
        await this.table.delete({ id });
        return ok("Delete identifire successfully");
      });
    }, reduceModelResponse);
  }

  /** A removed card comes back switched off. One that wasn't removed is switched off, too. */
  restore(id: number): Promise<BasicResponse<number>> {
    return this.table.connection.save(async () => {
      // The owner was cleared when the card was removed and doesn't come back with it.
      const changed = await this.table.update({ active: RowState.OFF }, { id });
      if (changed) await this.tell("IDENTIFIER_UPDATE", id);
      const result = changed
        ? ok("Restore identifier successful", id)
        : failure("ERROR", "Error restore identifier", id);
      return this.events.raise("UPDATE", result);
    }, reduceModelResponse);
  }

  /** An operator's edit. The owner 0 stands for nobody. */
  updateIdentifierInfo(id: Maybe<number>, info: Maybe<IdentifierInfo>): Promise<BasicResponse<number>> {
    return this.table.connection.save(async () => {
      if (id == null || !info) return wrongIncomingData(id, info);
      // Read before the update, because the choice of the event below needs the former owner.
      const stored = await this.table.findById(id);
      if (!stored) return failure("ERROR_NOT_FOUND", "Code doesn't found in system", {});
      if (stored.active === RowState.REMOVED)
        return failure("ERROR", "Error updating data. Identifier removed from system.", {});
      // Fields that are missing here stay as they are. State and mode are different: without them
      // the card is switched off and its mode becomes 0, so an edit has to carry both.
      const { identifierTypeId, validFrom, validTo, isGuest, isActiveInTheZone, employeeId } = info;
      // Null counts as not given and leaves the owner alone. To take the card back it needs 0, and
      // a negative number clears the owner, too.
      const owner = employeeId ?? undefined;
      const changed = await this.table.update(
        {
          identifierTypeId,
          validFrom,
          validTo,
          isGuest,
          isActiveInTheZone,
          active: Number(info.active ?? RowState.OFF),
          modeType: info.modeType ?? 0,
          employeeId: owner !== undefined && owner <= 0 ? null : owner,
        },
        { id },
      );
      const result = this.events.raise("UPDATE", ok("Update identifier done successfully", changed));
      // Owner 0 on a card that employee 1 had is told as taken back. If nobody had it, or if it
      // goes to somebody else, that is a plain update.
      await this.tell(owner === 0 && stored.employeeId ? "IDENTIFIER_UNASSIGN" : "IDENTIFIER_UPDATE", id);
      return result;
    }, reduceModelResponse);
  }

  /** Takes over what a controller's memory tells of a known card. */
  updateImportedInfo(
    id: Maybe<number>,
    info: Maybe<Partial<Pick<IdentifierRow, "modeType" | "active">>>,
  ): Promise<BasicResponse<number>> {
    // Raises and tells nothing, and doesn't look at the stored state, so it changes removed cards
    // as well. An unknown id answers OK with 0 rows.
    return attempt(async () => {
      if (id == null || !info) return wrongIncomingData(id, info);
      const { modeType, active } = info;
      // Compared with null and not by truth, since 0 is a valid mode and a valid state.
      if (modeType == null && active == null) return failure("ERROR_INVALID_PARAMETER", "Nothing to update.");
      // Null means that the controller told nothing of it. As undefined it leaves the stored value
      // alone, where null would clear it.
      const values = { modeType: modeType ?? undefined, active: active ?? undefined };
      return ok("Update identifier done successfully", await this.table.update(values, { id }));
    }, errorFromModel);
  }

  /**
   * The callers wait for this inside their save, but don't look at its answer: the change stands
   * whatever the listeners make of it.
   */
  private tell(name: keyof typeof EventsAlias, identifierId: number): Promise<BasicResponse> {
    return this.events.tell(name, ok("OK", { identifierId }));
  }

  /** A number is stored once, whatever the state of its card. */
  private async insertOnce(values: NewRow<Columns>): Promise<{ row: IdentifierRow; isNew: boolean }> {
    // Looks for the number alone, so a removed card is found, too. Two calls that both got past
    // this point would insert twice, which is why the callers run it inside connection.save.
    const existing = await this.table.findOne({ number: values.number });
    if (existing) {
      log.warn(`Identifiers already ${existing.number} exists`);
      return { row: existing, isNew: false };
    }
    const created = await this.table.insert(values);
    log.info(`Create identifier ${created.number} done`);
    return { row: created, isNew: true };
  }

  private switchTo(active: number, id: number, done: string): Promise<BasicResponse<IdentifierRow>> {
    return this.table.connection.save(async () => {
      // The row is needed for the three refusals and for the answer, which is this row with the
      // new state put in. None of the refusals raises an event.
      const stored = await this.table.findById(id);
      if (!stored) return reduceModelResponse(failure("ERROR_NOT_FOUND", "Identifier not fount in system"));
      // A card without a state equals neither ON nor OFF, so it can be switched both ways.
      if (stored.active === active)
        return reduceModelResponse(failure("ERROR_ALREADY_EXIST", "Sate already set"));
      if (stored.active === RowState.REMOVED)
        return reduceModelResponse(failure("ERROR_ACCESS_DENIED", "This identifier deleted"));
      await this.table.update({ active }, { id });
      await this.tell("IDENTIFIER_UPDATE", id);
      return this.events.raise("UPDATE", ok(done, { ...stored, active }));
    }, reduceModelResponse);
  }
}

/** A card that a device has shown, without an owner. */
function rowOf(card: ReadCard, number: string): NewRow<Columns> {
  // The order of the choice matters: a card that is both functional and blocking becomes
  // functional, and one that is neither becomes short.
  const { FUNCTIONAL, BLOCKING, SHORT } = IdentifierModeFlags;
  const validFrom = card.validFrom ?? Date.now();
  // An end counts only if it lies after the given start. From 1000 to 1001 is kept, while from
  // 1000 to 1000 becomes 1000 + 3 * 2,629,743,000 = 7,889,230,000.
  const isValidToGiven = card.validTo != null && card.validTo > (card.validFrom ?? 0);
  return {
    number,
    length: MAX_IDENTIFIER_BYTES_QTY,
    modeType: card.isFunctional ? FUNCTIONAL : card.isBlocking ? BLOCKING : SHORT,
    active: Number(card.active ?? RowState.OFF),
    isGuest: card.isGuest ?? false,
    validFrom,
    validTo: isValidToGiven ? card.validTo : validFrom + 3 * ONE_MONTH_UTC,
    identifierTypeId: card.identifierTypeId ?? EM_MARINE_TYPE,
  };
}

/**
 * Shared by the three methods that create cards, so that a wrong number is answered alike
 * everywhere.
 */
function wrongNumber() {
  return failure("ERROR_INVALID_PARAMETER", "Wrong incoming number code");
}
