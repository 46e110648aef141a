/*
 * Keeps the table of door controllers and answers the operations on it: looking them up, adding or
 * reconnecting them, changing settings, assigning them to zones, moving them between converters
 * and deleting them. Operations run inside `attempt` or `connection.save`, which turn what is
 * returned or thrown into a response, so the private helpers can refuse by throwing a `failure`.
 * Changes that give a zone a controller or take one away also touch the zone's record through
 * `touchZones`. Adding controllers and changing a card's pending action go through `inTurn`,
 * because both look for a row first and then write according to what they found.
 */
import { Op, UniqueConstraintError } from "sequelize";
import { ControllerStates } from "../core/controllersTypes.ts";
import { getRandomId } from "../core/helpers.ts";
import { Log } from "../utils/logger.ts";
import { attempt, type BasicResponse, failure, found, ok } from "../utils/response.ts";
import { passagePoints } from "./controller/passagePoints.ts";
import type { ControllerActionRow } from "./controllerActionListModel.ts";
import { ChangeEvents, names } from "./database/changeEvents.ts";
import {
  boolean,
  ifEmpty,
  integer,
  type NewRow,
  primaryKey,
  type Row,
  reference,
  stamps,
  string,
} from "./database/columns.ts";
import {
  ExchangeableModel,
  errorFromModel,
  errorLoggedBy,
  type Maybe,
  type UpdateResult,
  wrongIncomingData,
} from "./database/model.ts";
import { reduceModelResponse } from "./database/reduceModelResponse.ts";
import { defineTable, isComplete, type PageQuery } from "./database/table.ts";

export { type PassagePoint, shownPassPoint } from "./controller/passagePoints.ts";

const log = new Log("CONTROLLER_MODEL", process.env.MODELS_LOG_LEVEL);

/** Nobody knows how far our tables have it: it is to be read from its oldest record on. */
export const WHOLE_JOURNAL = -1;

/**
 * The row types below derive from this object, so a column changed here changes them too. A
 * default here applies when an insert leaves the value out; `add` sets some values itself, for
 * example time zone 1 where the column would give 0. `converterId` cascades, so deleting a
 * converter lets the database remove its controllers without running `Controller.delete`.
 */
const columns = {
  id: primaryKey(),
  idOnBus: integer({ required: true, refuse: ifEmpty("'idOnBus'") }),
  type: string({ required: true, refuse: ifEmpty("'type'") }),
  name: string(),
  desc: string(),
  /** "ACTIVE" or "DISACTIVE". */
  state: string(),
  /** Entry and exit are swapped. */
  inverseDirection: boolean({ required: true }),
  /** Several may have none, but nobody has an empty one. */
  serial: string({
    unique: true,
    // A `refuse` function returns the message of the refusal, or undefined to accept the value.
    // Null passes here, and a unique column can hold it more than once.
    refuse: (value) => (value === "" ? "'serial' is null or empty" : undefined),
  }),
  /* Door times in seconds. */
  lockOpenTime: integer({ default: 4 }),
  waitForOpenTime: integer({ default: 4 }),
  waitForLoseTime: integer({ default: 4 }),
  fireMode: integer({ default: 0 }),
  securMode: integer({ default: 0 }),
  /** A code of `ControllerMode`. */
  blockMode: integer({ default: 0 }),
  utcTimeZoneId: integer({ default: 0 }),
  /** The card memory is waiting to be cleared. */
  clearMemory: boolean({ required: true, default: false }),
  /** The clock follows the site's time zone, not the controller's own. */
  activeGeneralTime: boolean({ required: true, default: true }),
  /** How far our tables have its journal, or `WHOLE_JOURNAL`. None before the first read. */
  readEventPointer: integer(),
  converterId: reference("Converters", { required: true, onDelete: "CASCADE" }),
  /** The access zone that the controller serves. */
  entityId: reference("Entities"),
  ...stamps,
};

type Columns = typeof columns;
export type ControllerRow = Row<Columns>;
/**
 * What a caller may hand to `add`. The serial may be a number, since `add` turns it into text
 * before it looks it up or stores it.
 */
export type NewController = Partial<Omit<ControllerRow, "serial">> & { serial?: Maybe<string | number> };

/** A change of a card that waits to be written into a controller. */
interface CardAction {
  identifierId: number;
  /**
   * Any value that JSON can express: this and `statusFlags` are stored as JSON text.
   */
  accessType: unknown;
  statusFlags: unknown;
}

/** Controllers without a serial of their own get one from here. */
const serialsToDraw = [40_000, 50_000] as const;

/**
 * Compared strictly, so spellings outside these two lists, such as "Active" or `true`, are
 * unknown.
 */
const actives: unknown[] = [1, "1", "active", "ACTIVE"];
const disactives: unknown[] = [0, "0", "disactive", "DISACTIVE"];

/**
 * Brings the accepted spellings to the stored state: "0" gives "DISACTIVE", 2 gives undefined.
 * Callers decide what unknown means: `add` falls back to active, `switchState` refuses.
 */
export function stateOf(value: unknown): ControllerStates | undefined {
  if (actives.includes(value)) return ControllerStates.ACTIVE;
  return disactives.includes(value) ? ControllerStates.DISACTIVE : undefined;
}

/** The door controllers. */
export class Controller extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("Controllers", columns);

  readonly EventsAlias = names("CONTROLLER_ASSIGN");
  /**
   * The type parameter limits the events to the names in `EventsAlias`. `connectObject` tells
   * "CONTROLLER_ASSIGN", and listeners get the name together with the response.
   */
  readonly events = new ChangeEvents<keyof typeof this.EventsAlias>(this.models);

  /** The controllers of the given zones, or of any zone. */
  pull(entityIds?: Maybe<number[]>): Promise<BasicResponse<ControllerRow[]>> {
    return attempt(async () => {
      // Just null or undefined means any zone. An empty list stays a list, matches no controller
      // and ends in the refusal below.
      const controllers = await this.table.find({ where: { entityId: entityIds ?? { [Op.ne]: null } } });
      if (controllers.length === 0) return failure("ERROR_NOT_FOUND", "Empty controllers list", []);
      return ok("Pull data controllers", controllers);
    }, reduceModelResponse);
  }

  getProps(id: Maybe<number>): Promise<BasicResponse<ControllerRow>> {
    // `stored` throws its refusal, which `errorFromModel` turns into the answer. For an id without
    // a row, the answer's `data` is that id.
    return attempt(async () => ok("Get props id successfully", await this.stored(id)), errorFromModel);
  }

  getConvertertId(id: Maybe<number>): Promise<BasicResponse<number>> {
    return attempt(async () => {
      return ok("Get cinveter id successfully", (await this.stored(id)).converterId);
    }, errorFromModel);
  }

  /**
   * Looks up by the controller's own id, as `getProps` does, but an unknown one is answered with
   * an empty list as data.
   */
  getByObjectId(id: Maybe<number>): Promise<BasicResponse<ControllerRow>> {
    return attempt(async () => {
      return ok("Get props id successfully", await this.stored(id, "Controllers not found", []));
    }, errorFromModel);
  }

  getClearFlag(id: Maybe<number>): Promise<BasicResponse<Pick<ControllerRow, "clearMemory">>> {
    return attempt(async () => {
      const { clearMemory } = await this.stored(id, "Controller with incoming ID not found", null);
      return ok("Clear memory flag get succesfully", { clearMemory });
    }, errorFromModel);
  }

  /**
   * The counterpart of `pull`: the controllers that serve no zone.
   */
  readWithoutObjects(): Promise<BasicResponse<ControllerRow[]>> {
    return attempt(async () => {
      const controllers = await this.table.find({ where: { entityId: null } });
      if (controllers.length === 0) return failure("ERROR_NOT_FOUND", "There is not controllers", []);
      return ok("Read all controllers done successfuly.", controllers);
    }, errorFromModel);
  }

  getSpecific(ids: Maybe<number[]>): Promise<BasicResponse<Record<number, ControllerRow>>> {
    return attempt(async () => {
      if (!Array.isArray(ids)) return failure("ERROR_INVALID_PARAMETER", "Wrong incoming data");
      // Turns the pairs of id and row into an object with the ids as keys.
      return ok("Controller data received", Object.fromEntries(await this.table.byId(ids)));
    }, errorFromModel);
  }

  getAllConnectEntity(entityId: Maybe<number>): Promise<BasicResponse<ControllerRow[]>> {
    return attempt(async () => {
      if (entityId == null) return failure("ERROR_INVALID_PARAMETER", "Invalid id", entityId);
      const controllers = await this.table.find({ where: { entityId } });
      // An empty list is a success here, unlike in `pull` and `getToConverter`, which answer
      // "ERROR_NOT_FOUND".
      return ok("Get controllers associated with entity uccessfully", controllers);
    }, errorFromModel);
  }

  getToConverter(converterId: Maybe<number>) {
    return attempt(async () => {
      if (converterId == null) return wrongIncomingData(converterId);
      const controllers = await this.table.find({ where: { converterId } });
      if (controllers.length === 0) return failure("ERROR_NOT_FOUND", "Empty controller list.", []);
      // Callers get these five fields instead of the whole row.
      return ok(
        "OK",
        controllers.map(({ id, type, name, desc, serial }) => ({ id, type, name, desc, serial })),
      );
    }, reduceModelResponse);
  }

  /** The access hours of the controller's zone. */
  getTimePeriods(id: Maybe<number>) {
    return attempt(async () => {
      const controller = await this.table.findById(id);
      if (!controller) return failure("ERROR_NOT_FOUND", "Get period, controller doesn't found");
      // Having no zone is a normal state of a controller, so it gets its own message, different
      // from that of an unknown controller.
      if (controller.entityId === null)
        return failure("ERROR_NOT_FOUND", "Get period, controller doesn't have entity");
      // The zone's answer is passed on as it is, including a refusal.
      return this.models.Entity.getPeriods(controller.entityId);
    });
  }

  /** One page of the controllers that serve a zone. */
  getPassagePoints(query: Maybe<PageQuery>) {
    return attempt(async () => {
      // Refuses a query that lacks a part the page needs, such as the order.
      if (!isComplete(query)) return wrongIncomingData(query);
      // The keys are the names by which a query can ask for an order: ["PassPoint", "name",
      // "desc"] picks "PassPoint.name". Columns of related tables are reached through the
      // reference between them, from the controller to its zone and from the pass point back to
      // the controller.
      const sortable = {
        id: "id",
        type: "type",
        name: "name",
        desc: "desc",
        state: "state",
        serial: "serial",
        "Entity.name": this.table.reached("entityId", "name"),
        "PassPoint.name": this.table.reached("PassPoints.controllerId", "name"),
        "PassPoint.state": this.table.reached("PassPoints.controllerId", "state"),
      } as const;
      const inZones = { entityId: { [Op.ne]: null } };
      // The list at the end names the columns that the search text is compared with. It leaves out
      // `id` and the state of the pass point, by which one can sort but not search.
      const { recordsFiltered, data } = await this.table.page(query, sortable, inZones, [
        ...(["type", "name", "desc", "state", "serial"] as const),
        sortable["Entity.name"],
        sortable["PassPoint.name"],
      ]);
      // This also answers a page past the end: with two matches and an offset of 2 there is no
      // data.
      if (data.length === 0)
        return failure("ERROR_NOT_FOUND", "No controllers with attached work zones found.", []);
      return ok("Pull the data points of passage", {
        qtyControllerInDB: await this.table.count(),
        qtyControllerFilteredInDB: recordsFiltered,
        controllerList: await passagePoints(this.models, data),
      });
    }, reduceModelResponse);
  }

  getAllActions(id: Maybe<number>): Promise<BasicResponse<ControllerActionRow[]>> {
    return attempt(async () => {
      // Asking for the owner first makes an unknown controller a refusal, where the search alone
      // would give an empty list.
      const controllerId = await this.actionsOwner(id);
      return ok("Actions", await this.actions.find({ where: { controllerId } }));
    }, errorFromModel);
  }

  /**
   * Stores a new controller. One with the serial and type of a stored one is that same device on another bus: its
   * row moves there and keeps everything else.
   */
  add(props: Maybe<NewController>, converterId: Maybe<number>): Promise<BasicResponse<ControllerRow>> {
    // Among others that are being added, a drawn serial stays free until it is stored.
    return this.inTurn("add", () =>
      attempt(
        async () => {
          if (!props || converterId == null) return wrongIncomingData(props, converterId);
          // Undefined, null, "" and 0 all count as no serial. Others become text, so 500 and "500"
          // lead to the same stored controller.
          const serial = props.serial ? String(props.serial) : await this.drawSerial();
          const stored = await this.table.findOne({ serial });
          if (stored) return this.reconnect(stored, props, converterId);
          // The caller's fields come first in the spread, so the values listed after them win. An
          // unknown state thus becomes active, and a time zone of 0 becomes 1.
          const controller = await this.table.insert({
            ...this.table.ownFields(props),
            state: stateOf(props.state) ?? ControllerStates.ACTIVE,
            inverseDirection: props.inverseDirection ?? false,
            utcTimeZoneId: props.utcTimeZoneId || 1,
            serial,
            converterId,
          } as NewRow<Columns>);
          // A controller can be added with its zone already set, which then has one more door.
          // Without a zone this touches nothing.
          await this.touchZones(controller.entityId);
          return ok("Create controller done", controller);
        },
        (error) => {
          // The lookup above normally finds a taken serial, but the insert can still break the
          // unique constraint. That is answered as invalid data, with "-" in the message when the
          // caller gave no serial.
          if (!(error instanceof UniqueConstraintError)) return reduceModelResponse(error);
          const taken = `Controller with serial [${props?.serial ?? "-"}] is already in system`;
          return failure("ERROR_INVALID_DATA", taken, error.errors);
        },
      ),
    );
  }

  /** What the line tells is stored silently: it moves no `updatedAt`, by which the card of a controller knows its settings. */
  setGlobalProps<Props extends Partial<ControllerRow>>(
    id: Maybe<number>,
    props: Props,
    options?: { silent: boolean },
  ): Promise<BasicResponse<Props>> {
    return attempt(async () => {
      if (id == null) return failure("ERROR_INVALID_PARAMETER", "Invalid id", id);
      // `ownFields` keeps what belongs to this table, so callers can pass wider objects. The
      // answer returns `props` as they were given, not the stored row.
      const changed = await this.table.update(this.table.ownFields(props), { id }, options);
      if (!changed) return failure("ERROR_NOT_FOUND", "Controllers not found", id);
      return ok("Update props  successfully", props);
    }, errorFromModel);
  }

  switchState(id: number, state: unknown): Promise<BasicResponse<ControllerStates>> {
    return attempt(async () => {
      const known = stateOf(state);
      // Refused before the table is touched. Testing for falsy is enough, as both states are
      // non-empty texts.
      if (!known) return failure("ERROR_INVALID_PARAMETER", `Wrong state: ${state}`);
      const changed = await this.table.update({ state: known }, { id });
      // An unknown id changes 0 rows and ends here, with that number in the data.
      if (changed !== 1)
        return failure("ERROR_INVALID_DATA", "Switch controller done with errors", [changed]);
      return ok("Switch controller done successfully", known);
    }, errorFromModel);
  }

  switchClearFlag(
    id: Maybe<number>,
    values: Partial<Pick<ControllerRow, "clearMemory">>,
  ): Promise<BasicResponse<ControllerRow>> {
    return attempt(async () => {
      // Refuses an unknown id before anything is written.
      const controller = await this.stored(id, "Controller with incoming ID not found", null);
      // Silent, so `updatedAt` stays: a change of this flag is not to look like changed settings.
      await this.table.update(this.table.ownFields(values), { id: controller.id }, { silent: true });
      // Read again, so the answer shows the row as it is after the update.
      return ok("OK", await this.stored(id));
    }, errorFromModel);
  }

  /**
   * Where the next read of the event journal begins, also after a restart. With `former` only if it still was there:
   * who else has read on meanwhile has the same events.
   */
  setReadEventPointer(
    id: Maybe<number>,
    pointer: Maybe<number>,
    former?: number | null,
  ): Promise<BasicResponse<number>> {
    return attempt(async () => {
      // Compared with null and not tested for falsy, because 0 is a valid pointer.
      if (id == null || pointer == null)
        return failure("ERROR_INVALID_PARAMETER", "Invalid incoming data", { id, pointer });
      // Undefined sets no condition, while null is one: the pointer must not have been set yet. If
      // `former` is 100 and the row already says 120, no row matches and 120 stays. Test and write
      // are one statement, so two readers can't both move on from the same place.
      const where = former === undefined ? { id } : { id, readEventPointer: former };
      const changed = await this.table.update({ readEventPointer: pointer }, where, { silent: true });
      // With `former` this answer has two meanings: there is no such controller, or its pointer
      // has moved meanwhile.
      if (!changed) return failure("ERROR_NOT_FOUND", "Controllers not found", id);
      return ok("Read event pointer saved successfully", pointer);
    }, errorFromModel);
  }

  connectObject(controllerId: number, entityId: number): Promise<BasicResponse<UpdateResult>> {
    return this.table.connection.save(async () => {
      // Must be read before the update, which overwrites the zone that the controller leaves.
      const former = await this.table.findById(controllerId);
      const changed = await this.table.update({ entityId }, { id: controllerId });
      if (changed !== 1)
        return failure("ERROR_INVALID_DATA", "Switch entityId to controller done with errors", [changed]);
      // Both zones change, one gaining a door and the other losing it. A controller that had no
      // zone contributes null, which `touchZones` drops.
      await this.touchZones(entityId, former?.entityId);
      const done = "Update entityId to controller done successfully";
      // Told after the update has proved to change exactly one row, so an unknown controller leads
      // to no event.
      await this.events.tell("CONTROLLER_ASSIGN", ok(done, { entityId, controllerId }));
      return ok(done, [changed]);
    }, errorFromModel);
  }

  /** Takes one controller out of its zone or, with the mode "allDelete", all out of the zone that `id` names. */
  deleteObject(id: number, mode?: "allDelete" | (string & {})): Promise<BasicResponse<undefined>> {
    return this.table.connection.save(async () => {
      // These rows are read before the update because their `entityId` is needed afterwards to
      // touch the zones.
      const controllers = await this.table.find({ where: mode === "allDelete" ? { entityId: id } : { id } });
      const ids = controllers.map((controller) => controller.id);
      // Pass points go first. If deleting one fails, `found` ends the operation here, before a
      // controller has lost its zone.
      for (const controllerId of ids) found(await this.models.PassPoint.deleteByControllerId(controllerId));
      const changed = await this.table.update({ entityId: null }, { id: ids });
      // With no controllers to take out, as in an empty zone, zero changed rows are a success.
      // Otherwise zero means that the update failed to reach them.
      if (ids.length > 0 && !changed)
        return failure("ERROR_INVALID_DATA", "Delete entityId to controller done with errors");
      await this.touchZones(...controllers.map(({ entityId }) => entityId));
      return ok("Delete entityId to controller done successfully");
    }, reduceModelResponse);
  }

  /** Moves all controllers of a converter to another one, or none. */
  replaceConverter(
    oldId: Maybe<number>,
    newId: Maybe<number>,
  ): Promise<BasicResponse<UpdateResult | undefined>> {
    return attempt<UpdateResult | undefined>(async () => {
      if (oldId == null || newId == null) return wrongIncomingData(oldId, newId);
      const done = "Update converterId to controller done successfully";
      return this.table.connection.transaction(async () => {
        const quantity = await this.table.count({ converterId: oldId });
        // A converter without controllers is a success without data, so the same move can be asked
        // for twice.
        if (quantity === 0) return ok(done);
        const changed = await this.table.update({ converterId: newId }, { converterId: oldId });
        // Thrown and not returned, because only an error makes the transaction roll back. If 3
        // were counted but 2 changed, none would stay moved, and the failure would still become
        // the answer.
        if (changed !== quantity)
          throw failure("ERROR_INVALID_DATA", "Switch converterId to controller done with errors", [changed]);
        return ok(done, [changed]);
      });
    }, reduceModelResponse);
  }

  /**
   * Deletes the controller with everything that is only about it. A successor at the same door takes over its passages
   * and its pass point.
   */
  delete(id: Maybe<number>, successorId?: number): Promise<BasicResponse<undefined>> {
    // Works in two stages. The events and the bulk of the passages are dealt with first, outside
    // the transaction; the rest happens inside it, all or nothing. If the transaction fails, the
    // first stage stays done, but the controller's row is still there and the call can be
    // repeated.
    return attempt(async () => {
      const controller = await this.table.findById(id);
      if (!controller)
        return failure("ERROR_NOT_FOUND", "Delete Controller done with errors.Not found in system");
      const { ControllerEvent, AccessGateWayEvent, PassPoint, ModePeriods, ControllerMemory } = this.models;
      await ControllerEvent.deleteAllEvents(controller.id);
      // A successor keeps the pass point, so it is deleted only without one. With a successor it
      // is moved inside the transaction.
      if (successorId === undefined) await PassPoint.deleteByControllerId(controller.id);
      // Without a successor the passages stay and lose their controller. With one, a long past
      // moves in steps, 2500 passages as 2000 and 500. Being outside the transaction lets others
      // write between the steps.
      await AccessGateWayEvent.handOver("cntrlId", controller.id, successorId);
      await this.table.connection.transaction(async () => {
        if (successorId !== undefined) {
          await PassPoint.table.update({ controllerId: successorId }, { controllerId: controller.id });
          // Passages may have come in meanwhile.
          await AccessGateWayEvent.handOver("cntrlId", controller.id, successorId);
          await this.models.WaitingAccessEvent.handOver(controller.id, successorId);
        }
        // Rows that refer to the controller go before the controller itself, so that its deletion
        // leaves none of them behind.
        await this.actions.delete({ controllerId: controller.id });
        await ControllerMemory.table.delete({ controllerId: controller.id });
        await ModePeriods.table.delete({ cntrlId: controller.id });
        await this.table.delete({ id: controller.id });
        // The zone loses this door. The successor isn't put into it here; that takes a
        // `connectObject` of its own.
        await this.touchZones(controller.entityId);
      });
      return ok("Delete Controller successfully");
    }, errorFromModel);
  }

  /** A controller has one pending action for a card: a newer one takes its place. */
  createOrUpdateOneAction(
    id: Maybe<number>,
    action: Maybe<CardAction>,
  ): Promise<BasicResponse<ControllerActionRow>> {
    // Changes of the same card in the same controller wait for each other, since two at once could
    // both find no row and both insert one. Other cards and controllers have other keys and don't
    // wait. The key is built before the null check below, hence the `?.`.
    return this.inTurn(`action ${id} ${action?.identifierId}`, () =>
      attempt(async () => {
        if (id == null || !action)
          return failure("ERROR_INVALID_PARAMETER", "Incoming params is invalid", [id, action]);
        const controllerId = await this.actionsOwner(id);
        const { identifierId } = action;
        const values = {
          accessType: JSON.stringify(action.accessType),
          statusFlags: JSON.stringify(action.statusFlags),
        };
        // Normally at most one row is found. The first is kept and updated, so it keeps its id and
        // `createdAt`; further ones are surplus.
        const [first, ...clones] = await this.actions.find({ where: { controllerId, identifierId } });
        if (!first) {
          const created = await this.actions.insert({ ...values, identifierId, controllerId });
          return ok("Create Action done successfully.", created);
        }
        for (const clone of clones.reverse()) {
          await this.actions.delete({ id: clone.id });
          log.warn(`Kill action clone id:[${clone.id}] identifierId:${identifierId}`);
        }
        await this.actions.update(values, { id: first.id });
        // Put together from the row found above and the new texts, without reading it again.
        return ok("Update Action done successfully.", { ...first, ...values });
      }, errorLoggedBy(log)),
    );
  }

  deleteOneActionById(id: Maybe<number>, actionId: number): Promise<BasicResponse<ControllerActionRow>> {
    return attempt(async () => {
      const controllerId = await this.actionsOwner(id);
      // Looks for both ids together, so an action of another controller is not found instead of
      // being deleted.
      const action = await this.actions.findOne({ id: actionId, controllerId });
      if (!action) return failure("ERROR_NOT_FOUND", "Action not found");
      await this.actions.delete({ id: action.id });
      // The answer carries the action as it was before its deletion.
      return ok("OK", action);
    }, errorFromModel);
  }

  deleteAllActions(id: Maybe<number>): Promise<BasicResponse<undefined>> {
    return attempt(async () => {
      // The owner is resolved before the deletion starts, so a null or unknown id throws and no
      // action is deleted.
      await this.actions.delete({ controllerId: await this.actionsOwner(id) });
      return ok("OK");
    }, errorFromModel);
  }

  /** Databases that an older version migrated refuse to delete controllers that have mode periods. */
  protected override deleteAll(): Promise<number> {
    return this.table.connection.transaction(async () => {
      // Clears the mode periods of all controllers, which must come before the controllers.
      // Sharing one transaction, both tables are emptied or neither.
      await this.models.ModePeriods.table.delete();
      return super.deleteAll();
    });
  }

  /** Which doors a zone has is part of its record. */
  private async touchZones(...zones: Maybe<number>[]): Promise<void> {
    // Moves the zones' `updatedAt`, by which others notice the change. Callers may pass null or
    // undefined for "no zone"; if nothing else is left, the empty list matches no row.
    await this.models.Entity.table.touch({ id: zones.filter((zone) => zone != null) });
  }

  private get actions() {
    return this.models.ControllerAction.table;
  }

  /** The row, or else a refusal as the answer of the operation. */
  private async stored(
    id: Maybe<number>,
    message = "Controllers not found",
    data: unknown = id,
  ): Promise<ControllerRow> {
    // No id is an invalid parameter, while an id without a row, 0 included, is "not found". An
    // explicit null for `data` is kept, because the default replaces undefined alone.
    if (id == null) throw failure("ERROR_INVALID_PARAMETER", "Invalid id");
    const controller = await this.table.findById(id);
    if (!controller) throw failure("ERROR_NOT_FOUND", message, data);
    return controller;
  }

  /** The id of the controller whose actions are asked for. They can't outlive it. */
  private async actionsOwner(id: Maybe<number>): Promise<number> {
    // Unlike `stored`, this answers a null id in the same way as an unknown one: "Controller not
    // found".
    const controller = await this.table.findById(id);
    if (!controller) throw failure("ERROR_NOT_FOUND", "Controller not found", id);
    return controller.id;
  }

  private async drawSerial(): Promise<string> {
    const serial = String(getRandomId(...serialsToDraw));
    // Draws again as long as the number is taken. The result is free but not reserved, so it has
    // to be stored within the same turn of `add`.
    return (await this.table.findOne({ serial })) ? this.drawSerial() : serial;
  }

  private async reconnect(stored: ControllerRow, props: NewController, converterId: number) {
    const { id, serial, type } = stored;
    // The type is compared as text, so a type that wasn't given doesn't match either and is
    // refused with the stored row as data.
    if (type !== String(props.type)) {
      const conflict = `is already in system as [${type}], incoming type is [${props.type}]`;
      return failure("ERROR_INVALID_DATA", `Controller with serial [${serial}] ${conflict}`, stored);
    }
    // Either side can ask for clearing, but incoming data can't withdraw it: false with a stored
    // true stays true.
    const clearMemory = props.clearMemory || stored.clearMemory;
    // Just these columns change, and without an incoming bus number the stored one stays. The zone
    // is not among them, so no zone needs touching.
    await this.table.update({ converterId, idOnBus: props.idOnBus ?? stored.idOnBus, clearMemory }, { id });
    const done = `Controller with serial [${serial}] reconnected to converter [${converterId}]`;
    return ok(done, await this.stored(id));
  }
}
