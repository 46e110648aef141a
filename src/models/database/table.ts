import {
  DataTypes,
  type FindOptions,
  type Model,
  type ModelStatic,
  Op,
  type Order,
  type WhereOptions,
} from "sequelize";
import { attributesOf, type Columns, type NewRow, type Row } from "./columns.ts";
import type { Connection } from "./connection.ts";

export interface TableDefinition<C extends Columns> {
  readonly name: string;
  readonly columns: C;
  /** The columns of each index. */
  readonly indexes: readonly string[][];
}

export function defineTable<C extends Columns>(
  name: string,
  columns: C,
  ...indexes: (keyof C & string)[][]
): TableDefinition<C> {
  return { name, columns, indexes };
}

export type Where<C extends Columns> = WhereOptions<Row<C>>;
export type OrderBy<C extends Columns> = [keyof C & string, "ASC" | "DESC"][];

export interface Page<C extends Columns> {
  where?: Where<C>;
  order?: OrderBy<C>;
  limit?: number;
  offset?: number;
}

/** Rows read at once: so many hold the event loop for some 7 ms. */
const READ_BLOCK = 2000;

/** Rows written at once: building their statement holds the event loop for some 20 ms. */
const WRITE_BLOCK = 500;

/**
 * One table, in plain rows that look the same on both engines. Reading rows through instances of the layer's
 * models would take twice as long and hold the event loop for it.
 */
export class Table<C extends Columns> {
  readonly name: string;
  readonly model: ModelStatic<Model>;
  private readonly cells: [string, (stored: unknown) => unknown][];

  constructor(
    readonly connection: Connection,
    readonly definition: TableDefinition<C>,
  ) {
    this.name = definition.name;
    const columns = Object.entries(definition.columns);
    this.cells = columns.flatMap(([name, { type }]) => {
      const read = readers.get(type as object);
      return read ? [[name, read]] : [];
    });
    this.model = connection.sequelize.define(definition.name, attributesOf(definition.columns), {
      tableName: definition.name,
      timestamps: "createdAt" in definition.columns,
    });
  }

  /** Every order ends with the id: without it pages overlap as soon as rows are changed. */
  async find(page: Page<C> = {}): Promise<Row<C>[]> {
    const order: Order = [...(page.order ?? []), ["id", page.order?.[0]?.[1] ?? "ASC"]];
    return this.read({ ...page, order });
  }

  async findOne(where?: Where<C>, order?: OrderBy<C>): Promise<Row<C> | undefined> {
    const [row] = await this.find({ where, order, limit: 1 });
    return row;
  }

  async findById(id: unknown): Promise<Row<C> | undefined> {
    return this.findOne({ id: wholeNumber(id) } as WhereOptions);
  }

  /** All matching rows in blocks, by id, so that the event loop goes on in between. */
  async *blocks(where?: Where<C>, direction: "ASC" | "DESC" = "ASC"): AsyncGenerator<Row<C>[]> {
    const beyond = direction === "ASC" ? Op.gt : Op.lt;
    let last: unknown;
    while (true) {
      const rest = last === undefined ? where : { [Op.and]: [where ?? {}, { id: { [beyond]: last } }] };
      const rows = await this.read({ where: rest, order: [["id", direction]], limit: READ_BLOCK });
      if (rows.length > 0) yield rows;
      if (rows.length < READ_BLOCK) return;
      last = rows.at(-1)?.id;
    }
  }

  async findAll(where?: Where<C>, direction?: "ASC" | "DESC"): Promise<Row<C>[]> {
    const all: Row<C>[] = [];
    for await (const rows of this.blocks(where, direction)) for (const row of rows) all.push(row);
    return all;
  }

  async count(where?: Where<C>): Promise<number> {
    return this.model.count({ where, transaction: this.connection.transactionInForce });
  }

  async insert(values: NewRow<C>): Promise<Row<C>> {
    const created = await this.model.create(values as Record<string, unknown>, {
      transaction: this.connection.transactionInForce,
    });
    return created.get({ plain: true });
  }

  /** All or nothing, without the checks that the columns declare for single rows. */
  async insertAll(rows: readonly NewRow<C>[]): Promise<Row<C>[]> {
    if (rows.length <= WRITE_BLOCK) return this.insertBlock(rows);
    return this.connection.transaction(async () => {
      const created: Row<C>[] = [];
      for (let start = 0; start < rows.length; start += WRITE_BLOCK)
        for (const row of await this.insertBlock(rows.slice(start, start + WRITE_BLOCK))) created.push(row);
      return created;
    });
  }

  /** Changes the named columns and answers how many rows matched. Columns that are undefined stay. */
  async update(values: Partial<Row<C>>, where: Where<C>): Promise<number> {
    const [changed] = await this.model.update(values, {
      where,
      transaction: this.connection.transactionInForce,
    });
    return changed;
  }

  async delete(where: Where<C> = {}): Promise<number> {
    return this.model.destroy({ where, transaction: this.connection.transactionInForce });
  }

  private async insertBlock(rows: readonly NewRow<C>[]): Promise<Row<C>[]> {
    const created = await this.model.bulkCreate(rows as Record<string, unknown>[], {
      transaction: this.connection.transactionInForce,
    });
    return created.map((row) => row.get({ plain: true }));
  }

  private async read(options: FindOptions): Promise<Row<C>[]> {
    const rows = await this.model.findAll({
      ...options,
      raw: true,
      transaction: this.connection.transactionInForce,
    });
    for (const row of rows as unknown as Record<string, unknown>[])
      for (const [name, read] of this.cells) row[name] = row[name] === null ? null : read(row[name]);
    return rows as unknown as Row<C>[];
  }
}

/** How a cell becomes what its column declares: SQLite hands out 0 and 1, dates as text and JSON as it is stored. */
const readers = new Map<object, (stored: unknown) => unknown>([
  [DataTypes.BOOLEAN, Boolean],
  [DataTypes.DATE, (stored) => new Date(stored as string)],
  [DataTypes.JSON, (stored) => (typeof stored === "string" ? JSON.parse(stored) : stored)],
]);

/** An id that is no whole number matches no row; PostgreSQL alone would fail on it. */
export function wholeNumber(id: unknown): number | null {
  const number = typeof id === "string" && id.trim() !== "" ? Number(id) : id;
  return Number.isSafeInteger(number) ? (number as number) : null;
}
