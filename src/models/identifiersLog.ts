import { bigint, primaryKey, type Row, reference, string, text } from "./database/columns.ts";
import { ExchangeableModel } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  /** The key of the system message that tells what happened. */
  codeEvent: string(),
  time: bigint(),
  /** The data of the message as JSON text. */
  patternAssets: text(),
  user: string(),
  /** Who had it or got it then. */
  employeeId: reference("Employees"),
  identifierId: reference("Identifiers", { required: true, onDelete: "CASCADE" }),
};

type Columns = typeof columns;
export type IdentifierLogRow = Row<Columns>;

/** What happened to each identifier's record. */
export class IdentifierLog extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("IdentifierLogs", columns);
}
