import { boolean, integer, primaryKey, type Row, reference, stamps } from "./database/columns.ts";
import { ExchangeableModel } from "./database/model.ts";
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

/** The hours in which a zone can be entered. Their order is that of their ids. */
export class Period extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("Periods", columns);
}
