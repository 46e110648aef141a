import {
  DataTypes,
  type FindOptions,
  type Model,
  type ModelStatic,
  Op,
  Sequelize,
  type Utils,
  type WhereOptions,
} from "sequelize";
import { groupBy } from "../../utils/groupBy.ts";
import { withSingleBlanks } from "../../utils/singleBlanks.ts";
import { attributesOf, type Columns, LONGEST_STRING, type NewRow, type Row } from "./columns.ts";
import { Conditions, matchesNothing } from "./conditions.ts";
import type { Connection } from "./connection.ts";
import {
  allowedOrder,
  type Direction,
  type OrderTerm,
  orderText,
  type RequestedOrder,
  reachedColumn,
} from "./order.ts";
import { searchPattern } from "./search.ts";

/** Without a name it gets one after its table and columns. */
export interface Index<Name extends string = string> {
  name?: string;
  fields: Name[];
}

export interface TableDefinition<C extends Columns> {
  readonly name: string;
  readonly columns: C;
  readonly indexes: readonly Index[];
}

/** Each reference gets an index of its own, unless one of the given ones begins with it. */
export function defineTable<C extends Columns>(
  name: string,
  columns: C,
  ...indexes: (Index<keyof C & string> | (keyof C & string)[])[]
): TableDefinition<C> {
  const given = indexes.map((index) => (Array.isArray(index) ? { fields: index } : index));
  const references = Object.keys(columns).filter(
    (column) => columns[column]?.references && !given.some(({ fields }) => fields[0] === column),
  );
  return { name, columns, indexes: [...given, ...references.map((column) => ({ fields: [column] }))] };
}

export type Where<C extends Columns> = WhereOptions<Row<C>>;
export type OrderBy<C extends Columns> = OrderTerm<keyof C & string>[];

interface Page<C extends Columns, Name extends keyof C = keyof C> {
  /** All of them when absent. The id always comes along. */
  columns?: readonly Name[];
  where?: Where<C>;
  order?: OrderBy<C>;
  limit?: number;
  offset?: number;
}

interface Sequence<Name> {
  columns?: readonly Name[];
  /** Which way the ids go. */
  direction?: Direction;
}

/** What the lists of the browser ask for. */
export interface PageQuery {
  limit?: number;
  offset?: number;
  order?: RequestedOrder;
  whereLike?: string;
}

/** One page, with the number of rows in all and of those that the search finds. */
export interface FoundPage<Item> {
  recordsTotal: number;
  recordsFiltered: number;
  data: Item[];
}

type CompletePageQuery = Required<Omit<PageQuery, "whereLike">> & PageQuery;

export function isComplete(query: PageQuery | null | undefined): query is CompletePageQuery {
  return [query?.limit, query?.offset, query?.order].every((value) => value !== undefined && value !== null);
}

/** Rows read at once: so many hold the event loop for some 7 ms. */
const READ_BLOCK = 2000;

/** Rows whose referring rows are read at once. */
const JOIN_BLOCK = 500;

/** Rows written at once: building their statement holds the event loop for some 20 ms. */
const WRITE_BLOCK = 500;

/** Rows deleted at once: so many keep others from writing for some 200 ms. */
const DELETE_BLOCK = 2000;

/**
 * One table, in plain rows that look the same on both engines. Reading rows through instances of the layer's
 * models would take twice as long and hold the event loop for it.
 */
export class Table<C extends Columns> {
  readonly name: string;
  readonly model: ModelStatic<Model>;
  private readonly columns: [string, C[string]][];
  private readonly cells: [string, (stored: unknown) => unknown][];
  /** The columns that hold numbers. */
  readonly numbers: ReadonlySet<string>;
  private readonly conditions: Conditions;

  constructor(
    readonly connection: Connection,
    readonly definition: TableDefinition<C>,
  ) {
    this.name = definition.name;
    this.columns = Object.entries(definition.columns) as [string, C[string]][];
    const readers = connection.isSqlite ? sqliteReaders : new Map();
    this.cells = this.columns.flatMap(([name, { type }]) => {
      const read = readers.get(type);
      return read ? [[name, read]] : [];
    });
    const wholeNumbers = this.columnsOf(DataTypes.INTEGER, DataTypes.BIGINT);
    this.numbers = new Set([...wholeNumbers, ...this.columnsOf(DataTypes.DOUBLE)]);
    this.conditions = new Conditions(new Set(wholeNumbers), connection.isSqlite);
    this.model = connection.sequelize.define(definition.name, attributesOf(definition.columns), {
      tableName: definition.name,
      timestamps: "updatedAt" in definition.columns,
    });
  }

  async find<Name extends keyof C = keyof C>(page: Page<C, Name> = {}): Promise<Pick<Row<C>, Name | "id">[]> {
    const found: Pick<Row<C>, Name | "id">[] = [];
    for await (const rows of this.sortedBlocks(page)) found.push(...rows);
    return found;
  }

  /**
   * The same in blocks, so that the event loop goes on in between. Every order ends with the id: without it pages
   * overlap as soon as rows are changed.
   */
  async *sortedBlocks<Name extends keyof C = keyof C>(
    page: Page<C, Name>,
  ): AsyncGenerator<Pick<Row<C>, Name | "id">[]> {
    const { where, columns, limit = Number.POSITIVE_INFINITY, offset = 0 } = page;
    const attributes = columns && ["id", ...(columns as readonly string[])];
    const order = Sequelize.literal(await this.orderOf(page));
    const block = Math.min(limit, READ_BLOCK);
    const first = await this.read<Name>({ where, attributes, order, limit: block, offset });
    if (first.length < block || block === limit) {
      yield first;
      return;
    }
    for (const ids of idBlocks(await this.idList(where, order), offset, offset + limit)) {
      const rows = await this.read<Name>({ where: { id: ids }, attributes });
      const byId = new Map(rows.map((row) => [row.id as unknown, row]));
      yield ids.flatMap((id) => byId.get(id) ?? []);
    }
  }

  /** The ids of all matching rows. */
  async ids(page: Pick<Page<C>, "where" | "order"> = {}): Promise<number[]> {
    const list = await this.idList(page.where, Sequelize.literal(await this.orderOf(page)));
    return [...idBlocks(list, 0, Number.POSITIVE_INFINITY)].flat();
  }

  /**
   * Cells of columns that hold digits alone, in blocks, those of a row side by side: "7 00A1". Joined by the database they
   * are read much faster than in rows.
   */
  async *digits(columns: readonly (keyof C & string)[], where?: Where<C>): AsyncGenerator<string[]> {
    const row = columns.map((column) => `CAST("${column}" AS TEXT)`).join(" || ' ' || ");
    const text = await this.joined(`${row}, ','`, where);
    const cells = text ? text.split(",") : [];
    for (let start = 0; start < cells.length; start += READ_BLOCK)
      yield cells.slice(start, start + READ_BLOCK);
  }

  async findOne(where?: Where<C>, order?: OrderBy<C>): Promise<Row<C> | undefined> {
    const [row] = await this.find({ where, order, limit: 1 });
    return row;
  }

  async findById(id: unknown): Promise<Row<C> | undefined> {
    return this.findOne({ id } as WhereOptions);
  }

  /** Finds rows by their ids, to join them in memory. */
  async byId<Name extends keyof C = keyof C>(
    ids: readonly (number | null)[],
    columns?: readonly Name[],
  ): Promise<Map<number | null, Pick<Row<C>, Name | "id">>> {
    const where = { id: [...new Set(ids)] } as unknown as Where<C>;
    const rows = await this.find({ where, columns });
    return new Map(rows.map((row) => [row.id as number | null, row]));
  }

  /** Answers for each of some other rows those that refer to it, to join them in memory. */
  async referring<Name extends keyof C = keyof C>(
    reference: keyof C,
    others: readonly { id: number }[],
    columns?: readonly Name[],
  ): Promise<(other: { id: number }) => Pick<Row<C>, Name | "id">[]> {
    const rows: Pick<Row<C>, Name | "id">[] = [];
    const sequence = { columns: columns && [...new Set([reference as Name, ...columns])] };
    for (let start = 0; start < others.length; start += JOIN_BLOCK) {
      const ids = others.slice(start, start + JOIN_BLOCK).map(({ id }) => id);
      for (const row of await this.findAll({ [reference]: ids } as Where<C>, sequence)) rows.push(row);
    }
    const groups = groupBy(rows, (row) => (row as Row<C>)[reference] as unknown);
    return ({ id }) => groups.get(id) ?? [];
  }

  /** All matching rows in blocks, by id, so that the event loop goes on in between. */
  async *blocks<Name extends keyof C = keyof C>(
    where?: Where<C>,
    { columns, direction = "ASC" }: Sequence<Name> = {},
  ): AsyncGenerator<Pick<Row<C>, Name | "id">[]> {
    const beyond = direction === "ASC" ? Op.gt : Op.lt;
    let last: unknown;
    while (true) {
      const rows = await this.read<Name>({
        where: last === undefined ? where : { [Op.and]: [where ?? {}, { id: { [beyond]: last } }] },
        attributes: columns && ["id", ...(columns as readonly string[])],
        order: [["id", direction]],
        limit: READ_BLOCK,
      });
      if (rows.length > 0) yield rows;
      if (rows.length < READ_BLOCK) return;
      last = rows.at(-1)?.id;
    }
  }

  async findAll<Name extends keyof C = keyof C>(
    where?: Where<C>,
    sequence?: Sequence<Name>,
  ): Promise<Pick<Row<C>, Name | "id">[]> {
    const all: Pick<Row<C>, Name | "id">[] = [];
    for await (const rows of this.blocks(where, sequence)) for (const row of rows) all.push(row);
    return all;
  }

  async count(where?: Where<C>): Promise<number> {
    return this.model.count(this.within({ where }));
  }

  /**
   * `sortable` names the columns that the list may be sorted by, `searched` those that are looked through. The total
   * is counted unless the caller knows it.
   */
  async page(
    query: PageQuery & { order: RequestedOrder; recordsTotal?: number },
    sortable: Readonly<Record<string, OrderBy<C>[number][0]>>,
    where: Where<C> = {},
    searched?: readonly OrderTerm<keyof C & string>[0][],
  ): Promise<FoundPage<Row<C>>> {
    const found = query.whereLike ? { [Op.and]: [where, this.contains(query.whereLike, searched)] } : where;
    const { recordsTotal = await this.count(where) } = query;
    return {
      recordsTotal,
      recordsFiltered: query.whereLike ? await this.count(found) : recordsTotal,
      data: await this.find({
        where: found,
        order: allowedOrder(query.order, sortable),
        limit: query.limit,
        offset: query.offset,
      }),
    };
  }

  /** The number of rows for each combination of values, and the newest of them. */
  async groups<Name extends keyof C & string>(
    by: readonly Name[],
    where?: Where<C>,
  ): Promise<(Pick<Row<C>, Name> & { quantity: number; lastId: number })[]> {
    const attributes: [Utils.Literal, string][] = [
      [Sequelize.literal("COUNT(*)"), "quantity"],
      [Sequelize.literal('MAX("id")'), "lastId"],
    ];
    return (await this.read({ where, attributes: [...by, ...attributes], group: [...by] })) as never;
  }

  /** The fields of a record that are columns of this table. The id and the stamps are the database's business. */
  ownFields<R extends object>(record: R): Omit<R, "id" | "createdAt" | "updatedAt"> {
    const { id, createdAt, updatedAt, ...columns } = this.definition.columns;
    const fields = Object.entries(record).filter(([name]) => Object.hasOwn(columns, name));
    return Object.fromEntries(fields) as Omit<R, "id" | "createdAt" | "updatedAt">;
  }

  /**
   * Rows with the text in any of the columns, whatever the case of its letters; unless some are named, these are all string
   * columns. No row holds a NUL character or a text much longer than the columns, for which the pattern would be too long.
   */
  contains(
    text: string,
    columns: readonly (string | Utils.Literal)[] = this.columnsOf(DataTypes.STRING),
  ): Where<C> {
    if (text.includes("\0") || text.length > 2 * LONGEST_STRING)
      return { id: matchesNothing } as WhereOptions;
    // The names of people have single blanks, other texts those that were typed.
    const patterns = [...new Set([text, withSingleBlanks(text)])].map((form) =>
      searchPattern(form, this.connection.isSqlite),
    );
    const found = columns.flatMap((column) =>
      patterns.map(({ comparator, pattern }) =>
        Sequelize.where(
          typeof column === "string" ? this.reached(column) : column,
          comparator,
          pattern as never,
        ),
      ),
    );
    return { [Op.or]: found } as WhereOptions;
  }

  /**
   * The column at the end of a path of references, to sort and search by: `reached("converterId", "name")`. It is
   * empty where the path ends early. A step "PassPoints.controllerId" leads to the first row that refers to this one.
   */
  reached(...path: string[]): Utils.Literal {
    return Sequelize.literal(reachedColumn(this.model, path, this.connection.isSqlite));
  }

  async insert(values: NewRow<C>): Promise<Row<C>> {
    const row = values as Record<string, unknown>;
    return this.inserted(await this.connection.write(() => this.model.create(row, this.within({}))));
  }

  /** All or nothing. Only on demand do the rows pass the checks that the columns declare. */
  async insertAll(rows: readonly NewRow<C>[], { check = false } = {}): Promise<Row<C>[]> {
    if (rows.length <= WRITE_BLOCK) return this.insertBlock(rows, check);
    return this.connection.transaction(async () => {
      const created: Row<C>[] = [];
      for (let start = 0; start < rows.length; start += WRITE_BLOCK)
        for (const row of await this.insertBlock(rows.slice(start, start + WRITE_BLOCK), check))
          created.push(row);
      return created;
    });
  }

  /** Refuses a row that breaks the rules of the columns. */
  async check(row: NewRow<C>): Promise<void> {
    const stampedLater = { skip: ["createdAt", "updatedAt"] };
    await this.model.build(row as Record<string, unknown>).validate(stampedLater);
  }

  /**
   * Changes the named columns and answers how many rows matched. Columns that are undefined stay. A silent change
   * leaves `updatedAt` alone.
   */
  async update(values: Partial<Row<C>>, where: Where<C>, { silent = false } = {}): Promise<number> {
    // Without a column to change the database layer runs no statement, and answers 0.
    if (Object.values(values).every((value) => value === undefined)) return this.count(where);
    const [changed] = await this.connection.write(() =>
      this.model.update(values, this.within({ where, silent })),
    );
    return changed;
  }

  /** Moves `updatedAt` alone, when something has changed that belongs to the rows and stands in another table. */
  async touch(where: Where<C>): Promise<void> {
    // Without another column the database layer runs no statement.
    const values = { id: Sequelize.col("id") };
    await this.connection.write(() => this.model.update(values, this.within({ where })));
  }

  async delete(where: Where<C> = {}): Promise<number> {
    return this.connection.write(() => this.model.destroy(this.within({ where })));
  }

  /** Deletes the rows that come first, in steps between which others can write. */
  async deleteFirst(quantity: number, where?: Where<C>, order?: OrderBy<C>): Promise<number> {
    const { replacements } = this.connection;
    let deleted = 0;
    for (let left = quantity; left > 0; left -= DELETE_BLOCK) {
      this.connection.expectReplacements(replacements);
      const first = await this.find({ columns: ["id"], where, order, limit: Math.min(left, DELETE_BLOCK) });
      const ids = first.map(({ id }) => id);
      deleted += await this.delete({ id: ids } as WhereOptions);
    }
    return deleted;
  }

  private columnsOf(...types: unknown[]): string[] {
    return this.columns.filter(([, { type }]) => types.includes(type)).map(([name]) => name);
  }

  private async orderOf({ order = [], where }: Pick<Page<C>, "order" | "where">): Promise<string> {
    const { isSqlite } = this.connection;
    const filled = !isSqlite && (await this.isFilled(order[0]?.[0], where));
    const terms: OrderBy<C> = [...order, ["id", order[0]?.[1] ?? "ASC"]];
    return orderText(this.model, terms, isSqlite, filled);
  }

  /** Whether no row has an empty value there. Where an index begins with the column, a look at it is worth it. */
  private async isFilled(column: string | Utils.Literal | undefined, where: unknown): Promise<boolean> {
    if (typeof column !== "string") return false;
    const condition = (where as Record<string, unknown> | undefined)?.[column] ?? null;
    if (!this.definition.columns[column]?.allowNull || condition !== null) return true;
    const isIndexed = this.definition.indexes.some(({ fields }) => fields?.[0] === column);
    const empty = { where: { [column]: null }, attributes: ["id"], limit: 1 };
    return isIndexed && (await this.read(empty)).length === 0;
  }

  private idList(where: Where<C> | undefined, order: Utils.Literal): Promise<string> {
    return this.joined(`CAST("${this.name}"."id" AS TEXT), ',' ORDER BY ${order.val}`, where);
  }

  /** All matching rows in one text: as rows a million of them would hold the event loop for half a second. */
  private async joined(cells: string, where?: Where<C>): Promise<string> {
    const attributes: [Utils.Literal, string][] = [[Sequelize.literal(`string_agg(${cells})`), "text"]];
    const [found] = (await this.model.findAll(this.within({ where, attributes, raw: true }))) as unknown as {
      text: string | null;
    }[];
    return found?.text ?? "";
  }

  private async insertBlock(rows: readonly NewRow<C>[], check: boolean): Promise<Row<C>[]> {
    if (check) for (const row of rows) await this.check(row);
    const values = rows as Record<string, unknown>[];
    const created = await this.connection.write(() => this.model.bulkCreate(values, this.within({})));
    return created.map((row) => this.inserted(row));
  }

  /** SQLite doesn't answer with what it stored: columns not given are missing, and numbers given as texts stay texts. */
  private inserted(row: Model): Row<C> {
    const values = row.get({ plain: true });
    const cells = this.columns.map(([name]) => {
      const cell = values[name] ?? null;
      return [name, typeof cell === "string" && this.numbers.has(name) ? Number(cell) : cell];
    });
    return Object.fromEntries(cells) as Row<C>;
  }

  private async read<Name extends keyof C>(options: FindOptions): Promise<Pick<Row<C>, Name | "id">[]> {
    const rows = (await this.model.findAll({ ...this.within(options), raw: true })) as unknown as Record<
      string,
      unknown
    >[];
    for (const row of rows)
      for (const [name, read] of this.cells) if (row[name] != null) row[name] = read(row[name]);
    return rows as Pick<Row<C>, Name | "id">[];
  }

  private within<Options extends { where?: unknown }>(options: Options) {
    return {
      ...options,
      where: this.conditions.of(options.where) as WhereOptions,
      transaction: this.connection.transactionInForce,
    };
  }
}

/** How SQLite's cells become what their columns declare; PostgreSQL hands them out so. */
const sqliteReaders = new Map<unknown, (stored: unknown) => unknown>([
  [DataTypes.BOOLEAN, Boolean],
  [DataTypes.DATE, (stored) => instant(stored as string)],
  [DataTypes.JSON, (stored) => JSON.parse(stored as string)],
]);

/** Dates that SQLite made itself name no time zone: they are in UTC. */
function instant(stored: string): Date {
  return new Date(/[+Z]/.test(stored) ? stored : `${stored}Z`);
}

/** The ids from one position to another, out of a text that joins them by commas, in blocks for reading. */
function* idBlocks(list: string, from: number, to: number): Generator<number[]> {
  let position = 0;
  for (const [block] of list.matchAll(new RegExp(`(?:\\d+,?){1,${READ_BLOCK}}`, "g"))) {
    const ids = block.split(",").filter(Boolean).map(Number);
    const wanted = ids.slice(Math.max(from - position, 0), Math.max(to - position, 0));
    if (wanted.length > 0) yield wanted;
    position += ids.length;
  }
}
