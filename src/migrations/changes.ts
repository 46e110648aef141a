import type { Migration } from "../core/migrationsClass.ts";
import { type Column, type Columns, targetsOf } from "../models/database/columns.ts";
import type { Schema } from "../models/database/schema.ts";
import { Log } from "../utils/logger.ts";

export const log = new Log("MIGRATIONS_CLASS", process.env.MODELS_LOG_LEVEL);

/*
 * What the steps are made of. A start can be cut off at any point and the next one repeats the steps, so each looks
 * first what is there and does only what is missing. A table that isn't there yet is made from its model.
 */

export type Step = Migration<Schema>;

export function createsTable(table: string, columns: Columns): Step {
  return {
    async up(schema) {
      const tables = await schema.tables();
      if (!tables.has(table) && targetsOf(columns).every((target) => tables.has(target)))
        await schema.createTable(table, columns);
    },
    async down(schema) {
      if ((await schema.tables()).has(table)) await schema.dropTable(table);
    },
  };
}

export function addsColumns(table: string, columns: Record<string, Column>): Step {
  return {
    async up(schema) {
      const standing = (await schema.tables()).get(table);
      for (const [name, column] of Object.entries(columns))
        if (standing && !standing.columns.has(name)) await schema.addColumn(table, name, column);
    },
    async down(schema) {
      const standing = (await schema.tables()).get(table);
      for (const name of Object.keys(columns)) {
        if (!standing?.columns.has(name)) continue;
        for (const [index, fields] of standing.indexes)
          if (fields.includes(name)) await schema.dropIndex(index);
        await schema.dropColumn(table, name);
      }
    },
  };
}

/** The way back would cut off what no longer fits, so there is none. */
export function widensColumn(table: string, column: string, type: "BIGINT" | "TEXT"): Step {
  return {
    async up(schema) {
      if (schema.isSqlite) return;
      if ((await schema.tables()).get(table)?.columns.has(column))
        await schema.changeType(table, column, type);
    },
    async down() {},
  };
}

/** The rows of the table go with those that they refer to. */
export function addsReference(table: string, column: string, target: string): Step {
  return {
    async up(schema) {
      const tables = await schema.tables();
      if (!tables.has(target) || !tables.get(table)?.columns.has(column)) return;
      if (!(await schema.hasReference(table, column))) await schema.addReference(table, column, target);
    },
    async down() {},
  };
}

export function inOrder(...steps: Step[]): Step {
  return {
    async up(schema) {
      for (const step of steps) await step.up(schema);
    },
    async down(schema) {
      for (const step of steps) await step.down(schema);
    },
  };
}

/** A failure is printed and the run goes on: the doors need their server more than this change. */
export function optional(step: Step): Step {
  return {
    up: (schema) => step.up(schema).catch((error) => log.error(error)),
    down: (schema) => step.down(schema).catch((error) => log.error(error)),
  };
}
