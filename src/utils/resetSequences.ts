import { QueryTypes, type Sequelize, type Transaction } from "sequelize";
import { attempt, BasicResponse, failure, ok } from "./response.ts";

interface Sequence {
  sequence: string;
  table: string;
  column: string;
}

const OWNED_SEQUENCES = `
  SELECT quote_ident(s.relname) AS "sequence", quote_ident(t.relname) AS "table", quote_ident(a.attname) AS "column"
  FROM pg_class s
  JOIN pg_namespace n ON n.oid = s.relnamespace AND n.nspname = 'public'
  JOIN pg_depend d ON d.objid = s.oid AND d.classid = 'pg_class'::regclass
    AND d.refclassid = 'pg_class'::regclass AND d.deptype IN ('a', 'i')
  JOIN pg_class t ON t.oid = d.refobjid
  JOIN pg_attribute a ON a.attrelid = t.oid AND a.attnum = d.refobjsubid
  WHERE s.relkind = 'S'
  ORDER BY t.relname, a.attname`;

/**
 * Moves the sequences behind rows that were inserted with their ids: PostgreSQL would hand the same ones out again. None
 * moves back, since that would bring up ids of deleted rows. SQLite sees to this by itself.
 */
export function resetSequences(
  connection: Sequelize | null | undefined,
  transaction?: Transaction,
): Promise<BasicResponse> {
  return attempt(async () => {
    if (typeof connection?.query !== "function")
      return failure("ERROR_INVALID_PARAMETER", "Wrong incoming data.");
    const dialect = connection.getDialect();
    if (dialect !== "postgres") return ok("Nothing to reset", { dialect, qty: 0 });
    const found = await connection.query<Sequence>(OWNED_SEQUENCES, { type: QueryTypes.SELECT, transaction });
    let qty = 0;
    let failed: string | undefined;
    for (const one of found)
      try {
        // A failure undoes this part of the transaction, and the next one can go on.
        await connection.transaction({ transaction }, (part) =>
          connection.query(advance(one), { transaction: part }),
        );
        qty++;
      } catch (error) {
        failed = `TABLE: [${one.table}] SEQUENCE: [${one.sequence}] MESSAGE: [${(error as Error).message}]`;
      }
    const status = failed === undefined ? "OK" : "ERROR";
    return new BasicResponse(status, failed ?? "Sequences reset", { dialect, qty });
  });
}

function advance({ sequence, table, column }: Sequence): string {
  return `
    SELECT setval('${sequence.replaceAll("'", "''")}', GREATEST(
      (SELECT COALESCE(MAX(${column}), 0) FROM ${table}), (SELECT COALESCE(last_value, 0) FROM ${sequence})) + 1, false)`;
}
