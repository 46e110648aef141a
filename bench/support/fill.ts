import type { Connection } from "../../src/models/database/connection.ts";

interface Fillable {
  table: { name: string; connection: Connection; definition: { columns: object } };
}

/**
 * Adds rows whose cells are SQL expressions of their number `n`. The database makes them itself: that takes seconds
 * for a million.
 */
export async function fill({ table }: Fillable, quantity: number, cells: object): Promise<void> {
  const stamp = "'2026-01-01 00:00:00.000 +00:00'";
  const stamps = "createdAt" in table.definition.columns && { createdAt: stamp, updatedAt: stamp };
  const columns: [string, unknown][] = Object.entries({ ...cells, ...stamps });
  await table.connection.sequelize.query(`
    INSERT INTO "${table.name}" (${columns.map(([name]) => `"${name}"`)})
    WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${quantity})
    SELECT ${columns.map(([, cell]) => cell)} FROM numbers`);
}
