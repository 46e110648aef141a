import { boolean, integer, primaryKey, type Row, stamps, string } from "./database/columns.ts";
import { ExchangeableModel } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  name: string({ required: true }),
  comment: string(),
  /** Members work flexible hours: the shift times of the schedule don't count. */
  isFlexitime: boolean({ required: true, default: false }),
  /** "allow": one access rule for all zones; "entity": one for each. */
  accessTypeSource: string({ required: true }),
  /** 0 at the top of the tree. No reference stands behind it. */
  parentId: integer({ required: true, default: 0 }),
  ...stamps,
};

type Columns = typeof columns;
export type DepartmentRow = Row<Columns>;

/** The tree of the site's departments. */
export class Department extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("Departments", columns);
}
