import { Op } from "sequelize";
import { Log } from "../utils/logger.ts";
import { attempt, type BasicResponse, failure, ok } from "../utils/response.ts";
import {
  bigint,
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
  wrongIncomingData,
} from "./database/model.ts";
import { reduceModelResponse } from "./database/reduceModelResponse.ts";
import { rotateEvents } from "./database/rotation.ts";
import { defineTable, type PageQuery } from "./database/table.ts";

/** Zero is a value: of a type, a direction, a cell. */
function ifMissing(name: string) {
  return (value: unknown) => (value === "" || value === null ? `'${name}' is null or empty` : undefined);
}

function ifNegative(name: string) {
  return (value: unknown) => (value === "" || Number(value) < 0 ? `'${name}' is null or empty` : undefined);
}

const columns = {
  id: primaryKey(),
  /** The card in 12 upper-case hexadecimal digits, zeros for none. */
  code: string({ required: true, refuse: ifMissing("code") }),
  /** The cell of the journal, 255 for none. */
  addrInBank: integer({ required: true, refuse: ifMissing("addrInBank") }),
  /** The name of the event type and its number. */
  type: string({ required: true, refuse: ifMissing("type") }),
  type_num: integer({ required: true, refuse: ifMissing("type_num") }),
  flags: integer(),
  /** The site's wall clock, written as if it were UTC. */
  time: bigint({ required: true, refuse: ifMissing("time") }),
  /** 0 inside, 1 outside. */
  direction: integer({ refuse: ifNegative("direction") }),
  gmtOffsetId: integer({ refuse: ifNegative("gmtOffset") }),
  controller_id: reference("Controllers", { required: true, onDelete: "CASCADE" }),
  utcTimeZoneId: reference("utcTimeZones"),
  ...stamps,
};

type Columns = typeof columns;
export type ControllerEventRow = Row<Columns>;
export type NewControllerEvent = Omit<NewRow<Columns>, "code"> & { code?: Maybe<string> };

const NO_CARD = "000000000000";

/** Cells in one statement. */
const CHUNK_QTY = 300;

const log = new Log("Event model", process.env.MODELS_LOG_LEVEL);

/** The journals of the controllers, as they were read. */
export class ControllerEvent extends ExchangeableModel<Columns> {
  static readonly definition = defineTable(
    "ControllerEvents",
    columns,
    ["controller_id", "time"],
    ["controller_id", "id"],
    ["controller_id", "type_num"],
  );

  /** All events or none. */
  pushBatch(events: Maybe<NewControllerEvent[]>): Promise<BasicResponse<ControllerEventRow[]>> {
    return attempt(async () => {
      if (!events) return wrongIncomingData(events);
      const rows = events.map(withCode);
      return ok("Pus batch event successfully", await this.table.insertAll(rows, { check: true }));
    }, reduceModelResponse);
  }

  /** Why an event can't be stored; nothing when it can. */
  async refusalOf(event: NewControllerEvent): Promise<string | undefined> {
    try {
      await this.table.check(withCode(event));
      return undefined;
    } catch (error) {
      return reduceModelResponse(error).message;
    }
  }

  /** The newest event of each controller, or the newest one of the given types. */
  async newestOf(controllerIds: number[], types?: number[]): Promise<Map<number, ControllerEventRow>> {
    const where = { controller_id: controllerIds, ...(types && { type_num: types }) };
    const groups = await this.table.groups(["controller_id"], where);
    const events = await this.table.byId(groups.map(({ lastId }) => lastId));
    return new Map(Array.from(events.values(), (event) => [event.controller_id, event]));
  }

  /** The stored events that could be the same as events just read from these cells of the journal. */
  findImportCandidates(
    controllerId: Maybe<number>,
    addresses: Maybe<number[]>,
    from: Maybe<number>,
    to: Maybe<number>,
  ) {
    return attempt(async () => {
      if (controllerId == null || addresses == null || from == null || to == null)
        return wrongIncomingData(controllerId, addresses, from, to);
      if (!Array.isArray(addresses) || addresses.length === 0) return ok("Empty addresses list", []);
      const candidates = [];
      for (let start = 0; start < addresses.length; start += CHUNK_QTY)
        candidates.push(
          ...(await this.table.find({
            columns: ["id", "addrInBank", "type_num", "direction", "code", "time"],
            where: {
              controller_id: controllerId,
              addrInBank: addresses.slice(start, start + CHUNK_QTY),
              time: { [Op.between]: [from, to] },
            },
          })),
        );
      return ok("Find events candidates done", candidates);
    }, errorFromModel);
  }

  /** One page of a controller's journal, the newest first unless an order is given. */
  readAllEvents(controllerId: Maybe<number>, query: Maybe<PageQuery>) {
    return attempt(async () => {
      if (controllerId == null || !query) return wrongIncomingData(controllerId, query);
      const order = query.order?.length ? query.order : [["id", "desc"]];
      const sortable = {
        id: "id",
        time: "time",
        type: "type",
        direction: "direction",
        code: "code",
      } as const;
      const page = await this.table.page({ ...query, order }, sortable, { controller_id: controllerId });
      if (page.data.length === 0) return failure("ERROR_NOT_FOUND", "Empty events list", page);
      return ok("Pull data events", page);
    }, errorFromModel);
  }

  deleteAllEvents(controllerId: number): Promise<BasicResponse<number>> {
    return attempt(async () => {
      const where = { controller_id: controllerId };
      const quantity = await this.table.count(where);
      if (quantity === 0) return failure("ERROR_NOT_FOUND", "Events not found.");
      const deleted = await this.table.deleteFirst(quantity, where);
      // What the controller has told meanwhile may stay.
      if (deleted < quantity && (await this.table.count(where)) > 0)
        return failure("ERROR", "Error delete events of controller", controllerId);
      return ok("Ok delete events of controller", controllerId);
    }, errorLoggedBy(log));
  }

  deleteForRotation(): Promise<BasicResponse<number | undefined>> {
    return this.inTurn("rotation", () => rotateEvents(this.table, "rotation_evnt_size", log));
  }
}

function withCode(event: NewControllerEvent) {
  return { ...event, code: event.code || NO_CARD };
}
