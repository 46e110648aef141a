import { readFileSync } from "node:fs";
import { QueryTypes } from "sequelize";
import { Connection } from "../../src/models/database/connection.ts";
import { Schema } from "../../src/models/database/schema.ts";
import { type Dialect, emptyDatabase } from "./database.ts";

const script = readFileSync(new URL("base.sql", import.meta.url), "utf8");
const key = { sqlite: "INTEGER PRIMARY KEY AUTOINCREMENT", postgres: "SERIAL PRIMARY KEY" };

type Row = Record<string, unknown>;

/** A small site in the tables of the first version, at "base". */
export async function oldDatabase(dialect: Dialect) {
  const { engine, drop } = await emptyDatabase(dialect);
  const connection = new Connection(engine);
  const schema = new Schema(connection);
  const execute = (statement: string) => connection.sequelize.query(statement);
  const select = (statement: string) =>
    connection.sequelize.query<Row>(statement, { type: QueryTypes.SELECT });

  const filled = script.replaceAll(":id", key[dialect]).replaceAll(":now", "CURRENT_TIMESTAMP");
  for (const statement of filled.split(";\n")) if (statement) await execute(statement);
  if (dialect === "postgres") {
    for (const table of (await schema.tables()).keys())
      await select(`SELECT setval(pg_get_serial_sequence('"${table}"', 'id'), 100)`);
    // Only by this table is a database of ours told from an empty one.
    await execute('CREATE TABLE "Versions" ("id" SERIAL PRIMARY KEY, "version" VARCHAR(255) NOT NULL)');
    await execute(`INSERT INTO "Versions" ("version") VALUES ('base')`);
  }

  return {
    engine,
    schema,
    select,
    execute,
    /** Every row of the site by its table. */
    async rows(): Promise<Map<string, Row[]>> {
      const rows = new Map<string, Row[]>();
      for (const table of (await schema.tables()).keys())
        if (table !== "Versions" && !table.startsWith("sqlite_"))
          rows.set(table, await select(`SELECT * FROM "${table}" ORDER BY "id"`));
      return rows;
    },
    async drop() {
      await connection.close();
      await drop();
    },
  };
}
