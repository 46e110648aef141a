/*
 * Starts the model registry against real SQLite files in a temporary folder that each test gets
 * anew. Since the registry reads its settings while loading, every start goes through the registry
 * helper, which sets the environment first and imports afterwards.
 */
import { existsSync, mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "tessaro-models-"));
  // Without this the import would return the module cached by an earlier test, with that test's
  // settings.
  vi.resetModules();
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

/** The settings are read when the module loads. */
async function registry(settings: Record<string, string | undefined>) {
  // A value of undefined unsets the variable, so the default applies even if the shell defines
  // one.
  for (const [name, value] of Object.entries(settings)) vi.stubEnv(name, value);
  return (await import("./index.ts")).models;
}

test("opens a new database in a folder that it makes", async () => {
  const models = await registry({ DB_TYPE: "SQLite", MIGRATION_DIRECTION: undefined });
  // Neither level exists yet, so both have to be made.
  const directory = join(folder, "site", "db");
  expect(await models.init(directory)).toEqual({ status: "OK", message: "Init done successfully", data: {} });
  expect(await models.Version.get()).toMatchObject({ data: { version: "v_2_9" } });
  expect(existsSync(join(directory, "database.sqlite"))).toBe(true);
  // The mask drops the file type bits and leaves the permissions.
  expect(statSync(directory).mode & 0o777).toBe(0o700);
  await models.connection.close();
});

test("an empty file is a new database, and the second start leaves it as it is", async () => {
  const storage = join(folder, "database.sqlite");
  writeFileSync(storage, "");
  for (const _ of ["first", "second"]) {
    vi.resetModules();
    const models = await registry({ DB_TYPE: undefined });
    await models.init(folder);
    // Still id 1 after the second start.
    expect(await models.Version.get()).toMatchObject({ data: { id: 1, version: "v_2_9" } });
    await models.connection.close();
  }
});

test("refuses an engine that it doesn't know by the name that was configured", async () => {
  const models = await registry({ DB_TYPE: "MySQL" });
  await expect(models.init(folder)).rejects.toThrow(
    "Unknown database dialect [MySQL], supported: [sqlite, postgres]. Fix DB_TYPE in config.json",
  );
});

test("a folder that can't be made is a failed start", async () => {
  // A plain file in the place of the parent makes creating the folder fail, whatever rights the
  // user has.
  writeFileSync(join(folder, "file"), "");
  // The mock throws because the code after process.exit relies on never being reached.
  const exit = vi.spyOn(process, "exit").mockImplementation(() => {
    throw new Error("ended");
  });
  const models = await registry({ DB_TYPE: "sqlite" });
  await expect(models.init(join(folder, "file", "db"))).rejects.toThrow("ended");
  expect(exit).toHaveBeenCalledWith(1);
});
