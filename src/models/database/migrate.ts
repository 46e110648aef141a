import { CheckSettings, MigrationsClass, type SchemaVersion } from "../../core/migrationsClass.ts";
import { Log } from "../../utils/logger.ts";
import { type BasicResponse, isOk } from "../../utils/response.ts";
import type { Version } from "../version.ts";
import type { Schema } from "./schema.ts";

const log = new Log("MODELS_INDEX", process.env.MODELS_LOG_LEVEL);

/** The schema version to bring an existing database to, and the direction in which it may lie. */
export interface MigrationGoal {
  direction: string;
  version: string;
}

/** Brings an existing database to the version that is asked for and stores that version in it. */
export async function migrate(
  schema: Schema,
  versions: SchemaVersion<Schema>[],
  table: Version,
  goal: MigrationGoal,
): Promise<void> {
  const stored = await storedVersion(schema, table);
  const check = await new CheckSettings(goal.direction, goal.version, stored.version).run(versions);
  if (!isOk(check) || !check.data.startMigration) return;
  const { direction, version } = check.data;
  succeeded(await new MigrationsClass(versions).run(stored.version, version, direction, schema));
  if (version === "base") return;
  const written = await table.versionUpdate(stored.id, version);
  if (!isOk(written)) log.error(`Failed when update database version [${written}]`);
}

async function storedVersion(
  schema: Schema,
  table: Version,
): Promise<{ id: number | null; version: string }> {
  if (!(await schema.tables()).has("Versions")) {
    log.error("This version DB is old. System making update DB for migration and start migration process");
    return { id: null, version: "base" };
  }
  const row = await table.get();
  // The first step made the table, and the run was cut off before its end.
  if (row.status === "ERROR_NOT_FOUND") return { id: null, version: "v_1_0" };
  return succeeded(row);
}

/** A failure of the migration ends the opening. */
export function succeeded<T>(result: BasicResponse<T>): T {
  if (isOk(result)) return result.data;
  log.error(`An error occurred during the migration. ERROR: ${result.message}::${result.status}`);
  throw result;
}
