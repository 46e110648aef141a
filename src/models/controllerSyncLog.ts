import { bigint, integer, primaryKey, type Row, string, text } from "./database/columns.ts";
import { Model } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  time: bigint({ required: true }),
  /** No reference, and the controller's names beside it: the history outlives the controller. */
  controllerId: integer({ required: true }),
  controllerSerial: string(),
  controllerName: string(),
  mode: string({ required: true }),
  user: string(),
  action: string({ required: true }),
  /** JSON text of counters and errors. */
  details: text(),
};

type Columns = typeof columns;
export type ControllerSyncLogRow = Row<Columns>;

/** The history of writing cards into controllers. */
export class ControllerSyncLog extends Model<Columns> {
  static readonly definition = defineTable("ControllerSyncLogs", columns, ["controllerId"], ["action"]);
}
