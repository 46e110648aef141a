/*
 * Stores zones as rows that point to their parent, and works out whether a zone's own periods or
 * those of an ancestor apply to it. Reads load zone rows and, where needed, join them with periods
 * and controllers; creating, updating, removing and moving write first and raise their event
 * afterwards. Removal only marks the row, so a read that should leave removed zones out has to
 * filter by state. `deleteObject` doesn't move the zones below, so a caller that wants them kept
 * in the tree calls `changeParent` with the stored row before it.
 */
import { attempt, type BasicResponse, failure, ok } from "../utils/response.ts";
import { ChangeEvents, names } from "./database/changeEvents.ts";
import {
  bigint,
  boolean,
  integer,
  type NewRow,
  primaryKey,
  type Row,
  real,
  reference,
  stamps,
  string,
} from "./database/columns.ts";
import {
  ExchangeableModel,
  errorFromModel,
  type Maybe,
  type UpdateResult,
  wrongIncomingData,
} from "./database/model.ts";
import { reduceModelResponse } from "./database/reduceModelResponse.ts";
import { notRemoved, RowState } from "./database/removal.ts";
import { subtreeIds } from "./database/subtree.ts";
import { defineTable, type Where } from "./database/table.ts";
import { periodsInEffect, replacePeriods } from "./entity/periodsInEffect.ts";
import { type ShownPeriod, shownPeriod, type ZoneRecord, zoneRecords } from "./entity/records.ts";
import type { PeriodRow } from "./periods.ts";

export type { ZoneRecord } from "./entity/records.ts";

const columns = {
  id: primaryKey(),
  name: string({ required: true }),
  comment: string(),
  color: string(),
  /** The nearest ancestor that doesn't inherit gives the periods. */
  isPeriodInheritance: boolean(),
  deletedDate: bigint(),
  /** 0 off, 1 on, 2 removed. */
  state: integer({ required: true, default: 0 }),
  /** Pay for an hour in the zone. */
  rate: real({ default: 0 }),
  /** Null at the top of the tree. */
  parentId: reference("Entities", { onDelete: "CASCADE" }),
  ...stamps,
};

type Columns = typeof columns;
export type EntityRow = Row<Columns>;

/** What operators set. The parent 0 stands for the top of the tree. */
export type ZoneSettings = Pick<
  NewRow<Columns>,
  "name" | "comment" | "color" | "rate" | "parentId" | "isPeriodInheritance"
>;

const EventsAlias = names("CREATE", "UPDATE", "DELETE");

/** The access zones of the site, a tree. */
export class Entity extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("Entities", columns);

  readonly EventsAlias = EventsAlias;
  readonly events = new ChangeEvents<keyof typeof EventsAlias>(this.models);

  /** One zone, or all of them, with their own periods. */
  readObjects(id: unknown): Promise<BasicResponse<ZoneRecord>>;
  readObjects(): Promise<BasicResponse<ZoneRecord[]>>;
  readObjects(id?: unknown): Promise<BasicResponse<ZoneRecord | ZoneRecord[]>> {
    return attempt<ZoneRecord | ZoneRecord[]>(async () => {
      // Null counts as no id and gives the whole list, while 0 is looked up like any other id.
      const isOne = id !== undefined && id !== null;
      // There is no filter on the state, so a removed zone can still be read here.
      const zones = await this.table.find(isOne ? { where: { id: id as number } } : {});
      const ownPeriodsOf = await this.models.Period.table.referring("entityId", zones);
      const records = await zoneRecords(this.models, zones, ownPeriodsOf);
      const [first] = records;
      if (!first) return failure("ERROR_NOT_FOUND", "Empty");
      return ok("Y", isOne ? first : records);
    }, errorFromModel);
  }

  /** The zones that aren't removed, or one of them, with the periods that are in effect there. */
  pullAllWithPeriods(id?: number | null): Promise<BasicResponse<ZoneRecord[]>> {
    return attempt(async () => {
      // Spreading false adds nothing, so without an id only the state filters. An unknown or
      // removed id gives OK with an empty list, not a failure.
      const zones = await this.table.find({ where: { state: notRemoved, ...(id != null && { id }) } });
      const periodsOf = await periodsInEffect(this.models, zones);
      return ok("Y", await zoneRecords(this.models, zones, (zone) => periodsOf(zone) ?? []));
    }, errorFromModel);
  }

  /** The periods in effect in a zone. There is no list when it inherits and finds nothing to inherit. */
  getPeriods(id: Maybe<number>): Promise<BasicResponse<ShownPeriod[] | undefined>> {
    return attempt(async () => {
      if (id == null) return failure("ERROR_INVALID_PARAMETER", "Wrong incoming data", [id]);
      const zone = await this.table.findById(id);
      if (!zone) return failure("ERROR_NOT_FOUND", "Empty");
      const periodsOf = await periodsInEffect(this.models, [zone]);
      // Undefined is passed on and not turned into an empty list, so a caller can tell "nothing to
      // inherit" from "no periods".
      return ok("Pull periods successfully", periodsOf(zone)?.map(shownPeriod));
    });
  }

  /** The hours in effect in every zone, each as one text: it tells which zones a change gives other hours. */
  async hoursInEffect(): Promise<Map<number, string>> {
    const zones = await this.table.find({ columns: ["parentId", "isPeriodInheritance"] });
    const periodsOf = await periodsInEffect(this.models, zones);
    // A period for days 31 from 21600000 with no end reads "31,21600000,,true", as `join` writes
    // null as nothing. The id, number and zone are left out, so a copy of a period gives the same
    // text as its source.
    const textOf = ({ days, from, to, active }: PeriodRow) => [days, from, to, active].join();
    // Both a zone with an empty list and one that finds no source get an empty text. Periods are
    // joined in the order they come, so another order counts as a change.
    return new Map(zones.map((zone) => [zone.id, (periodsOf(zone) ?? []).map(textOf).join(";")]));
  }

  /** The zone and all zones below it. */
  async getSubtreeIds(id: number): Promise<number[]> {
    // The whole tree is loaded, removed zones included, because a row knows only its parent and
    // not its children.
    return subtreeIds(await this.table.find({ columns: ["parentId"] }), [id]);
  }

  createObject(zone: Maybe<ZoneSettings>): Promise<BasicResponse<EntityRow>> {
    return attempt(async () => {
      if (!zone) return wrongIncomingData(zone);
      // `settingsOf` lets only the operators' settings through, so an id or state in the argument
      // has no effect. The state is set here because the column's default is off.
      const created = await this.table.insert({ ...settingsOf(zone), state: RowState.ON });
      return this.events.raise("CREATE", ok("Create object done successfully", created));
    }, this.events.raiseFailure("CREATE"));
  }

  updateObject(zone: Maybe<ZoneSettings>, id: Maybe<number>): Promise<BasicResponse<UpdateResult>> {
    return attempt(async () => {
      // The rate must be given on each update, though `createObject` does without it. The test is
      // for null, so a rate of 0 passes.
      if (!zone || id == null || zone.rate == null) return wrongIncomingData(zone, id);
      // The row is read first to tell an unknown zone from a removed one; the count of changed
      // rows couldn't.
      const stored = await this.table.findById(id);
      if (!stored) return failure("ERROR_NOT_FOUND", "Update object doesn't found.");
      if (stored.state === RowState.REMOVED)
        return failure("ERROR_ACCESS_DENIED", "Change data object error", zone);
      // Settings that are left out are undefined here and keep their stored values.
      const changed = await this.table.update(settingsOf(zone), { id });
      return this.events.raise("UPDATE", ok("Update object done successfully", [changed]));
    }, this.events.raiseFailure("UPDATE"));
  }

  /** The zone keeps the periods that were in effect in it as its own. */
  deleteObject(id: Maybe<number>): Promise<BasicResponse<UpdateResult>> {
    return attempt(async () => {
      const zone = await this.table.findById(id);
      if (!zone) return failure("ERROR_NOT_FOUND", "No found object.");
      if (zone.state === RowState.REMOVED) return failure("ERROR_ACCESS_DENIED", "This entity deleted.");
      // The copies and the mark belong together: if the update fails, the zone must not be left
      // with its own periods replaced.
      const changed = await this.table.connection.transaction(async () => {
        if (zone.isPeriodInheritance) {
          const periodsOf = await periodsInEffect(this.models, [zone]);
          // This also deletes rows that the zone had of its own but didn't use while it inherited.
          // With no source to copy from, it ends up without periods.
          await replacePeriods(this.models, [zone], periodsOf(zone) ?? []);
        }
        // With the flag cleared, the zone becomes its own source. Otherwise a later change in an
        // ancestor would still change the hours of the removed zone, and the copies would never be
        // used.
        const removal = { isPeriodInheritance: false, state: RowState.REMOVED, deletedDate: Date.now() };
        return this.table.update(removal, { id: zone.id });
      });
      // Raised after the transaction, so listeners don't hear of a removal that was rolled back.
      return this.events.raise("DELETE", ok("Delete object done successfully", [changed]));
    }, reduceModelResponse);
  }

  /**
   * Moves the zones below one that is about to be removed to its parent. Their hours stay as they are: those that
   * inherited its periods get copies, unless it inherits, too.
   */
  changeParent(zone: Maybe<EntityRow>): Promise<BasicResponse<UpdateResult | undefined>> {
    return attempt<UpdateResult | undefined>(async () => {
      // The parent and the flag are taken from the argument and not read again, so it must be the
      // row as it is stored now.
      if (!zone) return wrongIncomingData(zone);
      const done = "Update parentId done successfully";
      const changed = await this.table.connection.transaction(async () => {
        // Only direct children are moved; zones further down come along with them. Removed
        // children keep their old parent.
        const children = await this.table.find({ where: { parentId: zone.id, state: notRemoved } });
        const where = { id: children.map(({ id }) => id) };
        const { parentId } = zone;
        // The children's search for a source passed through this zone anyway. When lab inherits 8
        // and 7 from office, a zone below lab finds the same hours once it is directly below
        // office.
        if (zone.isPeriodInheritance) return this.table.update({ parentId }, where);
        // Children with periods of their own are left out, since replacing would wipe those.
        const heirs = children.filter(({ isPeriodInheritance }) => isPeriodInheritance);
        const periods = await this.models.Period.table.find({ where: { entityId: zone.id } });
        await replacePeriods(this.models, heirs, periods);
        // Clearing the flag makes the heirs use their copies. If it stayed set, they would take
        // the hours of the new parent instead, such as 6 in place of 8 and 7. For the other
        // children it was already unset.
        return this.table.update({ parentId, isPeriodInheritance: false }, where);
      });
      // When no zone was moved, the answer is still OK, but it has no data and raises no event.
      return changed ? this.events.raise("UPDATE", ok(done, [changed])) : ok(done);
    }, this.events.raiseFailure("UPDATE"));
  }

  getEntitysShortInfo(
    ids: Maybe<number[]>,
  ): Promise<BasicResponse<Pick<EntityRow, "id" | "name" | "color">[]>> {
    return attempt(async () => {
      if (!ids)
        return failure("ERROR_INVALID_PARAMETER", "Wrong incoming data. Entitys ids should be a array.", [
          ids,
        ]);
      // Removed zones are found too, and ids without a zone are simply missing from the result.
      const zones = await this.table.find({ where: { id: ids }, columns: ["id", "name", "color"] });
      return ok("Get entitys info done successfully", zones);
    }, reduceModelResponse);
  }

  getRates(): Promise<BasicResponse<Map<number, number | null>>> {
    return attempt(async () => {
      // Removed zones keep their rate in this map.
      const zones = await this.table.find({ columns: ["id", "rate"] });
      return ok("Object data received", new Map(zones.map(({ id, rate }) => [id, rate])));
    }, errorFromModel);
  }

  getAllIdArr(): Promise<BasicResponse<number[]>> {
    return attempt(async () => {
      // The highest id comes first.
      const zones = await this.table.find({ columns: ["id"], order: [["id", "DESC"]] });
      return ok(
        "Object data received",
        zones.map(({ id }) => id),
      );
    }, errorFromModel);
  }

  getSpecific(ids: Maybe<number[]>): Promise<BasicResponse<Map<number | null, EntityRow>>> {
    return attempt(async () => {
      if (!Array.isArray(ids)) return failure("ERROR_INVALID_PARAMETER", "Wrong incoming data");
      return ok("Object data received", await this.table.byId(ids));
    }, errorFromModel);
  }

  pull(): Promise<BasicResponse<EntityRow[]>> {
    return this.list({ state: notRemoved }, (zone) => zone);
  }

  pullForReport() {
    // Without a filter the report includes removed zones, which can be told by their state 2.
    return this.list({}, ({ id, name, comment, state }) => ({ id, name, desc: comment, state }));
  }

  /** A zone can come before its parent, so the parents follow when all zones are there. */
  protected override insertAll(rows: EntityRow[]): Promise<EntityRow[]> {
    return this.table.connection.transaction(async () => {
      // All rows go in without a parent first, because the reference would refuse a zone whose
      // parent has not been inserted yet. The transaction keeps a failure in the second step from
      // leaving a flattened tree.
      await super.insertAll(rows.map((row) => ({ ...row, parentId: null })));
      for (const { id, parentId } of rows)
        if (parentId !== null) await this.table.update({ parentId }, { id }, { silent: true });
      // These are the rows as given, with their parents; those from the first step have null
      // there.
      return rows;
    });
  }

  private list<T>(where: Where<Columns>, view: (zone: EntityRow) => T): Promise<BasicResponse<T[]>> {
    return attempt(async () => {
      const zones = await this.table.find({ where });
      // An empty result is a failure that still carries an empty list, whereas
      // `pullAllWithPeriods` answers OK in that case.
      if (zones.length === 0) return failure("ERROR_NOT_FOUND", "Empty entity list", []);
      return ok("Pull data entity", zones.map(view));
    }, reduceModelResponse);
  }
}

function settingsOf({ name, comment, color, rate, parentId, isPeriodInheritance }: ZoneSettings) {
  // `Number` turns 0, "0" and null into 0, so each of them gives null. Undefined becomes NaN and
  // stays undefined, so an update that doesn't name a parent leaves the zone where it is.
  const parent = Number(parentId) === 0 ? null : parentId;
  return { name, comment, color, rate, parentId: parent, isPeriodInheritance };
}
