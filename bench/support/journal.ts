import type { Models } from "../../src/models/registry.ts";

/** Adds entries to the system journal, a second apart. The database makes them itself: that takes seconds for a million. */
export async function fillJournal({ connection }: Models, quantity: number): Promise<void> {
  await connection.sequelize.query(`
    INSERT INTO "SysLogEvents"
      ("time", "module", "subModule", "facility", "user", "messageKey", "message", "ip")
    WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${quantity})
    SELECT 1700000000000 + n * 1000, 'CONVERTER', 'SYNC', 'INFO', 'core', 'CONVERTER_CONNECT_OK',
      'Converter is connected, event ' || n, '127.0.0.1'
    FROM numbers`);
}
