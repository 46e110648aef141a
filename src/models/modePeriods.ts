import { boolean, integer, primaryKey, type Row, reference } from "./database/columns.ts";
import { ExchangeableModel } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  /** Within its controller: 1 or 2. */
  number: integer(),
  /** Bit 0 Monday to bit 6 Sunday. */
  days: integer(),
  /** Times of day. */
  from: integer(),
  to: integer(),
  active: boolean(),
  /** A code of `ControllerMode`. */
  mode: integer(),
  cntrlId: reference("Controllers", { required: true, onDelete: "CASCADE" }),
};

type Columns = typeof columns;
export type ModePeriodsRow = Row<Columns>;

/** The times of day at which controllers switch their modes. */
export class ModePeriods extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("ModePeriods", columns);
}
