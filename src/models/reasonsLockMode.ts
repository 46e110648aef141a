import { primaryKey, type Row, stamps, string } from "./database/columns.ts";
import { ExchangeableModel } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  fullTitel: string({ required: true }),
  /** The mark in the timesheet. */
  abbreviation: string({ required: true }),
  ...stamps,
};

type Columns = typeof columns;
export type ReasonsLockModeRow = Row<Columns>;

/** Why people are locked out. */
export class ReasonsLockMode extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("ReasonsLockModes", columns);
}
