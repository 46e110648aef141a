import { QueryTypes } from "sequelize";
import { attributesOf, type Column, type Columns } from "./columns.ts";
import { Connection } from "./connection.ts";
import type { Index } from "./table.ts";

/** A table as it stands: its columns, and by the name of each index the columns of that index. */
interface StandingTable {
  readonly columns: Set<string>;
  readonly indexes: Map<string, string[]>;
}

// The database layer takes a statement that names sqlite_master for one of its own.
const COLUMNS = {
  sqlite: `
    SELECT t.name AS "table", c.name AS "column"
    FROM sqlite_schema t JOIN pragma_table_info(t.name) c WHERE t.type = 'table'`,
  postgres: `
    SELECT table_name AS "table", column_name AS "column"
    FROM information_schema.columns WHERE table_schema = current_schema()`,
};

const INDEXES = {
  sqlite: `
    SELECT i.tbl_name AS "table", i.name AS "index", c.name AS "column"
    FROM sqlite_schema i JOIN pragma_index_info(i.name) c WHERE i.type = 'index' ORDER BY i.name, c.seqno`,
  postgres: `
    SELECT t.relname AS "table", i.relname AS "index", c.attname AS "column"
    FROM pg_index x
    JOIN pg_class t ON t.oid = x.indrelid
    JOIN pg_namespace n ON n.oid = t.relnamespace AND n.nspname = current_schema()
    JOIN pg_class i ON i.oid = x.indexrelid
    JOIN pg_attribute c ON c.attrelid = i.oid
    ORDER BY i.relname, c.attnum`,
};

/** What stands in the open database, and the single changes that can be made to it. */
export class Schema {
  constructor(private readonly connection: Connection) {}

  get isSqlite(): boolean {
    return this.connection.isSqlite;
  }

  async tables(): Promise<Map<string, StandingTable>> {
    const { dialect } = this.connection.engine;
    const tables = new Map<string, StandingTable>();
    for (const { table, column } of await this.select<"table" | "column">(COLUMNS[dialect])) {
      const standing = tables.get(table) ?? { columns: new Set(), indexes: new Map() };
      standing.columns.add(column);
      tables.set(table, standing);
    }
    for (const { table, index, column } of await this.select<"table" | "index" | "column">(
      INDEXES[dialect],
    )) {
      const indexes = tables.get(table)?.indexes;
      indexes?.set(index, [...(indexes.get(index) ?? []), column]);
    }
    return tables;
  }

  async createTable(table: string, columns: Columns): Promise<void> {
    await this.layer.createTable(table, attributesOf(columns), this.scope);
  }

  async dropTable(table: string): Promise<void> {
    await this.execute(`DROP TABLE "${table}"`);
  }

  async createIndex(table: string, index: Index): Promise<void> {
    await this.layer.addIndex(table, { ...index, ...this.scope });
  }

  async dropIndex(index: string): Promise<void> {
    await this.execute(`DROP INDEX IF EXISTS "${index}"`);
  }

  async addColumn(table: string, name: string, column: Column): Promise<void> {
    await this.layer.addColumn(table, name, { ...column }, this.scope);
  }

  async dropColumn(table: string, column: string): Promise<void> {
    await this.execute(`ALTER TABLE "${table}" DROP COLUMN "${column}"`);
  }

  /** PostgreSQL only. */
  async changeType(table: string, column: string, type: "BIGINT" | "TEXT"): Promise<void> {
    await this.execute(`ALTER TABLE "${table}" ALTER COLUMN "${column}" TYPE ${type}`);
  }

  /** Sets one column of all rows, or of those that meet a condition. A text is an expression. */
  async fill(table: string, column: string, value: boolean | string, condition = "true"): Promise<void> {
    await this.execute(`UPDATE "${table}" SET "${column}" = ${value} WHERE ${condition}`);
  }

  async hasReference(table: string, column: string): Promise<boolean> {
    const references = (await this.layer.getForeignKeyReferencesForTable(table)) as { columnName: string }[];
    return references.some(({ columnName }) => columnName === column);
  }

  /** From now on the rows follow those that they refer to. It fails when one of them refers to nothing. */
  async addReference(table: string, column: string, target: string): Promise<void> {
    const rule = `FOREIGN KEY ("${column}") REFERENCES "${target}" ("id") ON DELETE CASCADE ON UPDATE CASCADE`;
    if (!this.isSqlite) return this.execute(`ALTER TABLE "${table}" ADD ${rule}`);

    // With foreign keys on, dropping the old table would delete the rows that refer to it.
    const connection = new Connection(this.connection.engine, { foreignKeys: false });
    try {
      await connection.transaction(() => new Schema(connection).rebuild(table, rule, target));
    } finally {
      await connection.close();
    }
  }

  /** SQLite can't add a rule to a table that stands, so the table is built anew with its rows and indexes. */
  private async rebuild(table: string, rule: string, target: string): Promise<void> {
    const copy = `${table}_copy`;
    const [definition = "", ...indexes] = (
      await this.select<"sql">(
        `SELECT sql FROM sqlite_schema WHERE tbl_name = '${table}' AND sql IS NOT NULL ORDER BY type = 'table' DESC`,
      )
    ).map(({ sql }) => sql);
    const columns = definition.slice(definition.indexOf("("), definition.lastIndexOf(")"));
    await this.execute(`CREATE TABLE "${copy}" ${columns}, ${rule})`);
    // Ids of deleted rows stay used.
    await this.execute(
      `INSERT INTO sqlite_sequence SELECT '${copy}', seq FROM sqlite_sequence WHERE name = '${table}'`,
    );
    await this.execute(`INSERT INTO "${copy}" SELECT * FROM "${table}"`);
    await this.dropTable(table);
    await this.execute(`ALTER TABLE "${copy}" RENAME TO "${table}"`);
    for (const index of indexes) await this.execute(index);
    const lost = await this.select(
      `SELECT * FROM pragma_foreign_key_check('${table}') WHERE parent = '${target}'`,
    );
    if (lost.length > 0) throw new Error(`${lost.length} rows of ${table} refer to no row of ${target}`);
  }

  private get layer() {
    return this.connection.sequelize.getQueryInterface();
  }

  private get scope() {
    return { transaction: this.connection.transactionInForce };
  }

  private async execute(statement: string): Promise<void> {
    await this.connection.sequelize.query(statement, this.scope);
  }

  private select<Name extends string>(statement: string): Promise<Record<Name, string>[]> {
    return this.connection.sequelize.query(statement, { type: QueryTypes.SELECT, ...this.scope });
  }
}
