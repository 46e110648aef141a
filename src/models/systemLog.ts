import { Op } from "sequelize";
import { attempt, type BasicResponse, failure, ok } from "../utils/response.ts";
import { bigint, type NewRow, primaryKey, type Row, string, text } from "./database/columns.ts";
import { errorFromModel, type Maybe, Model, wrongIncomingData } from "./database/model.ts";
import { reduceModelResponse } from "./database/reduceModelResponse.ts";
import { defineTable, isComplete, type PageQuery } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  time: bigint(),
  module: string(),
  subModule: string(),
  facility: string(),
  user: string(),
  messageKey: string(),
  message: text(),
  ip: string(),
  /** Never written; older programs read it. */
  dataToPattern: text(),
};

type Columns = typeof columns;
export type SysLogEventRow = Row<Columns>;
export type NewSysLogEvent = NewRow<Columns>;

const sortable = {
  id: "id",
  time: "time",
  module: "module",
  subModule: "subModule",
  facility: "facility",
  user: "user",
  messageKey: "messageKey",
  message: "message",
  ip: "ip",
} as const;

interface SysLogEventPage {
  recordsTotal: number;
  recordsFiltered: number;
  data: SysLogEventRow[];
}

/** The system journal, which the browser shows. */
export class SysLogEvent extends Model<Columns> {
  static readonly definition = defineTable("SysLogEvents", columns, ["time"]);

  /** How many rows there are up to an id. */
  private counted = { lastId: 0, rows: 0 };

  /** The search looks into the short texts; the message itself is not searched. */
  pull(query: Maybe<PageQuery>): Promise<BasicResponse<SysLogEventPage>> {
    return attempt(async () => {
      if (!isComplete(query)) return wrongIncomingData(query);
      const page = await this.table.page({ ...query, recordsTotal: await this.countNew() }, sortable);
      return page.data.length > 0
        ? ok("Pull data ok", page)
        : failure("ERROR_NOT_FOUND", "Empty log list", []);
    }, reduceModelResponse);
  }

  delete(): Promise<BasicResponse<{ qty: number }>> {
    return attempt(async () => {
      const qty = await this.deleteOldest(await this.table.count());
      return ok("Delete system log events.", { qty });
    }, errorFromModel);
  }

  deleteForRotation(quantity: number): Promise<BasicResponse<number>> {
    return attempt(async () => ok("OK", await this.deleteOldest(quantity)), errorFromModel);
  }

  pushBulk(rows: readonly NewSysLogEvent[]): Promise<BasicResponse<SysLogEventRow[]>> {
    return attempt(async () => ok("OK", await this.table.insertAll(rows)), errorFromModel);
  }

  generalCount(): Promise<BasicResponse<number>> {
    return attempt(async () => ok("OK", await this.table.count()), errorFromModel);
  }

  /**
   * The number of all rows. They only join at the end, until the oldest are deleted, so each is counted once: a
   * million of them take PostgreSQL 60 ms, which every page of the journal would wait for.
   */
  private async countNew(): Promise<number> {
    const before = this.counted;
    const [newest] = await this.table.find({ columns: ["id"], order: [["id", "DESC"]], limit: 1 });
    const lastId = newest?.id ?? 0;
    const added = await this.table.count({ id: { [Op.gt]: before.lastId, [Op.lte]: lastId } });
    const rows = before.rows + added;
    if (this.counted === before) this.counted = { lastId, rows };
    return rows;
  }

  private async deleteOldest(quantity: number): Promise<number> {
    try {
      return await this.table.deleteFirst(quantity, undefined, [["time", "ASC"]]);
    } finally {
      this.counted = { lastId: 0, rows: 0 };
    }
  }
}
