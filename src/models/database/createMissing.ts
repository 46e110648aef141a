import { type Columns, targetsOf } from "./columns.ts";
import type { Schema } from "./schema.ts";
import type { TableDefinition } from "./table.ts";

type Definition = TableDefinition<Columns>;

/**
 * Creates the tables and indexes that are missing. Tables that stand are never changed: a new column reaches them
 * through a migration.
 */
export async function createMissing(schema: Schema, definitions: readonly Definition[]): Promise<void> {
  const tables = await schema.tables();
  for (const { name, columns, indexes } of referencedFirst(definitions)) {
    const standing = tables.get(name);
    if (!standing) await schema.createTable(name, columns);
    const present = new Set([...(standing?.indexes.values() ?? [])].map(String));
    for (const index of indexes) {
      // A migration downwards may have taken a column away.
      const isPossible = !standing || index.fields.every((field) => standing.columns.has(field));
      if (isPossible && !present.has(String(index.fields))) await schema.createIndex(name, index);
    }
  }
}

function referencedFirst(definitions: readonly Definition[]): Definition[] {
  const rest = new Map(definitions.map((definition) => [definition.name, definition]));
  const take = (name: string): Definition[] => {
    const definition = rest.get(name);
    if (!definition) return [];
    rest.delete(name);
    return [...targetsOf(definition.columns).flatMap(take), definition];
  };
  return definitions.flatMap(({ name }) => take(name));
}
