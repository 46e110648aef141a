import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { openModels } from "../../src/models/database/open.ts";
import type { Models } from "../../src/models/registry.ts";
import { startPostgres } from "../../test/support/postgres.ts";

/** Lends a folder, and as many new SQLite databases in it as the work opens. They are gone afterwards. */
export async function withDatabases<Result>(
  work: (open: (name: string) => Promise<Models>, folder: string) => Promise<Result>,
): Promise<Result> {
  const folder = mkdtempSync(join(tmpdir(), "tessaro-bench-"));
  const opened: Models[] = [];
  const open = async (name: string) => {
    // A server finds its database by the folder.
    mkdirSync(join(folder, name));
    const storage = join(folder, name, "database.sqlite");
    const models = await openModels({ dialect: "sqlite", storage });
    opened.push(models);
    return models;
  };
  try {
    return await work(open, folder);
  } finally {
    for (const { connection } of opened) await connection.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

export function withDatabase<Result>(work: (models: Models) => Promise<Result>): Promise<Result> {
  return withDatabases(async (open) => work(await open("site")));
}

/** Lends a new database on a PostgreSQL server of its own. */
export async function withPostgres<Result>(work: (models: Models) => Promise<Result>): Promise<Result> {
  const { port, stop } = await startPostgres();
  const login = { username: "postgres", password: "password", database: "postgres" };
  const models = await openModels({ dialect: "postgres", host: "127.0.0.1", port, ...login });
  try {
    return await work(models);
  } finally {
    await models.connection.close();
    await stop();
  }
}
