import { CreateConfiguration } from "../../core/migrationsClass.ts";
import { migrations } from "../../migrations/index.ts";
import { Log } from "../../utils/logger.ts";
import { isBuildRun } from "../../utils/runtimeDir.ts";
import { type Models, modelClasses } from "../registry.ts";
import type { Columns } from "./columns.ts";
import { Connection, type Engine } from "./connection.ts";
import { createMissing } from "./createMissing.ts";
import { type MigrationGoal, migrate, succeeded } from "./migrate.ts";
import type { Model } from "./model.ts";
import { Schema } from "./schema.ts";
import { Table, type TableDefinition } from "./table.ts";

const log = new Log("MODELS_INDEX", process.env.MODELS_LOG_LEVEL);

type ModelClass = {
  readonly definition: TableDefinition<Columns>;
  new (table: Table<Columns>, models: Models): Model<Columns>;
};

/**
 * Opens the database and fills `models`. An existing database is migrated first, on its tables as an older program
 * left them; a new one gets all tables from the models, at the newest version.
 */
export async function openModels(
  engine: Engine,
  models = {} as Models,
  goal: MigrationGoal = { direction: "up", version: "last" },
): Promise<Models> {
  const connection = new Connection(engine);
  const classes = Object.entries(modelClasses) as unknown as [string, ModelClass][];
  const opened = classes.map(([name, Class]): [string, Model<Columns>] => [
    name,
    new Class(new Table(connection, Class.definition), models),
  ]);
  Object.assign(models, Object.fromEntries(opened), { connection });

  const definitions = classes.map(([, { definition }]) => definition);
  const schema = new Schema(connection);
  const versions = succeeded(await new CreateConfiguration(migrations).run());
  const isNew = await isNewDatabase(schema);
  if (!isNew) await migrate(schema, versions, models.Version, goal);
  // All or nothing: a first start that is cut off here begins anew.
  await connection.transaction(async () => {
    await createMissing(schema, definitions);
    if (isNew) succeeded(await models.Version.versionUpdate(null, versions.at(-1)?.name as string));
  });

  log.debug("Making Default values table start");
  for (const [name, model] of opened) {
    if (!model.default) continue;
    log.debug(`Make Default values table for [${name}]`);
    await model.default();
  }
  log.debug("Making Default values table");
  if (!isBuildRun()) log.debug(JSON.stringify(await connection.sequelize.showAllSchemas({ logging: false })));
  log.info("Data base is synced - ok");
  return models;
}

/** On PostgreSQL the tables of others may stand beside ours. */
async function isNewDatabase(schema: Schema): Promise<boolean> {
  const names = [...(await schema.tables()).keys()];
  return schema.isSqlite ? names.length === 0 : !names.some((name) => name.toLowerCase() === "versions");
}
