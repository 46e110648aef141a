import { boolean, primaryKey, type Row, reference, stamps, string } from "./database/columns.ts";
import { ExchangeableModel } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  name: string(),
  state: boolean({ required: true, default: false }),
  /* Own titles of the two sides, and whether they are shown in place of the zones' names. */
  isActiveInsTitle: boolean({ required: true, default: false }),
  isActiveOutTitle: boolean({ required: true, default: false }),
  insZoneTitle: string(),
  outZoneTitle: string(),
  controllerId: reference("Controllers", { required: true, onDelete: "CASCADE" }),
  insideEntityId: reference("Entities", { onDelete: "CASCADE" }),
  outsideEntitysId: reference("Entities", { onDelete: "CASCADE" }),
  ...stamps,
};

type Columns = typeof columns;
export type PassPointRow = Row<Columns>;

/** Passages between two access zones, each through the door of one controller. */
export class PassPoint extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("PassPoints", columns);
}
