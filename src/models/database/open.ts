import { type Models, modelClasses } from "../registry.ts";
import type { Columns } from "./columns.ts";
import { Connection, type Engine } from "./connection.ts";
import type { Model } from "./model.ts";
import { Table, type TableDefinition } from "./table.ts";

type ModelClass = {
  readonly definition: TableDefinition<Columns>;
  new (table: Table<Columns>, models: Models): Model<Columns>;
};

/** Opens the database, brings it to the newest schema and fills `models`. */
export async function openModels(engine: Engine, models = {} as Models): Promise<Models> {
  const connection = new Connection(engine);
  const classes = Object.entries(modelClasses) as unknown as [string, ModelClass][];
  const opened = classes.map(([name, Class]): [string, Model<Columns>] => [
    name,
    new Class(new Table(connection, Class.definition), models),
  ]);
  Object.assign(models, Object.fromEntries(opened), { connection });
  await connection.sequelize.sync();
  for (const [, model] of opened) await model.default?.();
  return models;
}
