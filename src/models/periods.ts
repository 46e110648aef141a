/*
 * Keeps the periods of zones and tells listeners when they are edited. Reading and deleting work
 * on all periods of a zone, adding takes one period or a list, and editing finds its rows by their
 * ids. Only `editData` tells the listeners by itself; whoever adds or deletes has to call
 * `eventUpdate` for them to hear of it.
 */
import { attempt, type BasicResponse, failure, ok } from "../utils/response.ts";
import { ChangeEvents, names } from "./database/changeEvents.ts";
import {
  boolean,
  integer,
  type NewRow,
  primaryKey,
  type Row,
  reference,
  stamps,
} from "./database/columns.ts";
import { ExchangeableModel, type Maybe, wrongIncomingData } from "./database/model.ts";
import { reduceModelResponse } from "./database/reduceModelResponse.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  number: integer(),
  /** Bit 0 Monday to bit 6 Sunday. */
  days: integer(),
  /** Times of day. */
  from: integer(),
  to: integer(),
  active: boolean(),
  entityId: reference("Entities", { required: true, onDelete: "CASCADE" }),
  ...stamps,
};

type Columns = typeof columns;
export type PeriodRow = Row<Columns>;
type NewPeriod = NewRow<Columns>;

const EventsAlias = names("PERIOD_UPDATE");

/** The hours in which a zone can be entered. Their order is that of their ids. */
export class Period extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("Periods", columns);

  readonly EventsAlias = EventsAlias;
  readonly events = new ChangeEvents<keyof typeof EventsAlias>(this.models);

  readData(entityId: Maybe<number>): Promise<BasicResponse<PeriodRow[]>> {
    return attempt(async () => {
      if (entityId == null) return wrongIncomingData(entityId);
      const periods = await this.table.find({ where: { entityId } });
      // A zone without periods is answered as a failure, but its data is still a list, an empty
      // one.
      if (periods.length === 0) return failure("ERROR_NOT_FOUND", "Period not found", []);
      return ok("Get period done", periods);
    }, reduceModelResponse);
  }

  /** The zone is for a single period; those of a list name their own. */
  add(data: Maybe<NewPeriod[]>, entityId: Maybe<number>): Promise<BasicResponse<PeriodRow[]>>;
  add(data: Maybe<Partial<NewPeriod>>, entityId: Maybe<number>): Promise<BasicResponse<PeriodRow>>;
  add(data: Maybe<Partial<NewPeriod> | NewPeriod[]>, entityId: Maybe<number>) {
    return attempt<PeriodRow | PeriodRow[]>(async () => {
      if (!data || entityId == null) return wrongIncomingData(data, entityId);
      // For a list, `entityId` must be given but isn't written: each period keeps its own. For a
      // single period it is spread last and so wins over one in the data.
      const created = Array.isArray(data)
        ? await this.table.insertAll(data.map((period) => this.table.ownFields(period)))
        : await this.table.insert({ ...this.table.ownFields(data), entityId });
      return ok("Create period done", created);
    }, reduceModelResponse);
  }

  /** All of one zone. A period never moves to another one. */
  editData<Data extends PeriodRow | PeriodRow[]>(data: Maybe<Data>): Promise<BasicResponse<Data>> {
    // The updates and the event run inside one `save`, with the event last, so listeners aren't
    // told before the new hours are written.
    return this.table.connection.save(async () => {
      if (!data) return wrongIncomingData(data);
      const periods = [data].flat() as PeriodRow[];
      // The zone is left out of the written columns on purpose: a different `entityId` in the data
      // has no effect on the stored row.
      for (const { id, number, days, from, to, active } of periods)
        await this.table.update({ number, days, from, to, active }, { id });
      // Listeners are told once, for the zone of the first period, so a list must not mix zones.
      // An empty list changes nothing and tells nobody, yet is answered with OK.
      if (periods[0]) await this.eventUpdate(periods[0].entityId);
      return ok("Update period done", data as Data);
    }, reduceModelResponse);
  }

  /** Tells the listeners that other hours are in effect in a zone. */
  eventUpdate(entityId: number): Promise<BasicResponse<Pick<PeriodRow, "entityId">>> {
    return this.events.tell("PERIOD_UPDATE", ok("Event PERIOD_UPDATE sent successfully.", { entityId }));
  }

  deleteObject(entityId: Maybe<number>): Promise<BasicResponse<undefined>> {
    return attempt(async () => {
      if (entityId == null) return wrongIncomingData(entityId);
      // The number of deleted rows isn't looked at, so a zone that had no periods is answered with
      // OK too, unlike in `readData`.
      await this.table.delete({ entityId });
      return ok("Delete Period successfully");
    }, reduceModelResponse);
  }
}
