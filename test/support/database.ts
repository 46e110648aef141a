import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import pg from "pg";
import { beforeAll, describe, inject } from "vitest";
import type { Engine } from "../../src/models/database/connection.ts";
import { openModels } from "../../src/models/database/open.ts";
import type { Models } from "../../src/models/registry.ts";

export const dialects = ["sqlite", "postgres"] as const;
export type Dialect = (typeof dialects)[number];

/** An empty database; `drop` removes it once its connections are closed. */
export async function emptyDatabase(dialect: Dialect): Promise<{ engine: Engine; drop(): Promise<void> }> {
  if (dialect === "sqlite") {
    const folder = mkdtempSync(join(tmpdir(), "tessaro-database-"));
    return {
      engine: { dialect, storage: join(folder, "database.sqlite") },
      drop: async () => rmSync(folder, { recursive: true, force: true }),
    };
  }
  const server = { host: "127.0.0.1", port: inject("postgresPort"), password: "password" };
  const database = `test_${randomUUID().replaceAll("-", "")}`;
  const administer = async (statement: string) => {
    const client = new pg.Client({ ...server, user: "postgres", database: "postgres" });
    await client.connect();
    await client.query(statement).finally(() => client.end());
  };
  await administer(`CREATE DATABASE ${database}`);
  return {
    engine: { dialect, ...server, username: "postgres", database },
    drop: () => administer(`DROP DATABASE ${database} WITH (FORCE)`),
  };
}

/** Runs the same tests on SQLite and on PostgreSQL, each time with a new database in `database.models`. */
export function onBothEngines(
  define: (database: { readonly models: Models }, dialect: Dialect) => void,
): void {
  describe.each(dialects)("%s", (dialect) => {
    const database = {} as { models: Models };
    beforeAll(async () => {
      const { engine, drop } = await emptyDatabase(dialect);
      database.models = await openModels(engine);
      return async () => {
        await database.models.connection.close();
        await drop();
      };
    });
    define(database, dialect);
  });
}
