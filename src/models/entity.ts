import {
  bigint,
  boolean,
  integer,
  primaryKey,
  type Row,
  real,
  reference,
  stamps,
  string,
} from "./database/columns.ts";
import { ExchangeableModel } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  name: string({ required: true }),
  comment: string(),
  color: string(),
  /** The nearest ancestor that doesn't inherit gives the periods. */
  isPeriodInheritance: boolean(),
  deletedDate: bigint(),
  /** 0 off, 1 on, 2 removed. */
  state: integer({ required: true, default: 0 }),
  /** Pay for an hour in the zone. */
  rate: real({ default: 0 }),
  /** Null at the top of the tree. */
  parentId: reference("Entities", { onDelete: "CASCADE" }),
  ...stamps,
};

type Columns = typeof columns;
export type EntityRow = Row<Columns>;

/** The access zones of the site, a tree. */
export class Entity extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("Entities", columns);

  /** A zone can come before its parent, so the parents follow when all zones are there. */
  protected override insertAll(rows: EntityRow[]): Promise<EntityRow[]> {
    return this.table.connection.transaction(async () => {
      await super.insertAll(rows.map((row) => ({ ...row, parentId: null })));
      for (const { id, parentId } of rows)
        if (parentId !== null) await this.table.update({ parentId }, { id }, { silent: true });
      return rows;
    });
  }
}
