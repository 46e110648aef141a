import { QueryTypes } from "sequelize";
import type { Connection } from "./connection.ts";

/**
 * Takes the indexes off a table that is about to be filled, and answers what makes them again. Kept up row by row they are
 * written all over the file; out of a full table each is made in one go. Both belong into the transaction that fills it.
 * PostgreSQL keeps them: there nobody could read the table meanwhile.
 */
export async function takeIndexes(connection: Connection, table: string): Promise<() => Promise<void>> {
  if (!connection.isSqlite) return async () => {};
  const { sequelize, transactionInForce: transaction } = connection;
  // A row that breaks a rule has to be known by its insertion.
  const indexes = await sequelize.query<{ name: string; sql: string }>(
    `SELECT name, sql FROM sqlite_schema WHERE type = 'index' AND tbl_name = '${table}' AND sql NOT LIKE 'CREATE UNIQUE%'`,
    { type: QueryTypes.SELECT, transaction },
  );
  for (const { name } of indexes) await sequelize.query(`DROP INDEX "${name}"`, { transaction });
  return async () => {
    for (const { sql } of indexes) await sequelize.query(sql, { transaction });
  };
}
