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
  employeeId: reference("Employees"),
};

type Columns = typeof columns;
export type EmployeeLogRow = Row<Columns>;

/** What happened to each employee's record. */
export class EmployeeLog extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("EmployeeLogs", columns);
}
