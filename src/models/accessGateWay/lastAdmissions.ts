import { QueryTypes } from "sequelize";
import { EventType } from "../../core/vantel_event_info.ts";
import type { Connection } from "../database/connection.ts";

/** Who passes two doors is seen in their order, unless their clocks differ by more than they may. */
export const CLOCKS_DIFFER_MS = 20_000;

const admitted = `"AccessGateWayEvents" WHERE "type" = ${EventType.EVENT_KEY_FOUND_DOOR_UNLOCKED} AND "employeeId"`;

/**
 * The record of each employee's last admission, by the ids of the employees. A journal that was read late can have been
 * stored behind it. Times that seem to lie ahead are from before the clocks were set back, so that there the order counts in
 * which the records were stored.
 */
export async function lastAdmissions({ sequelize, transactionInForce }: Connection, now: number) {
  const rows = await sequelize.query<{ employeeId: number; seen: number | null; ahead: number | null }>(
    `SELECT "employeeId",
       (SELECT MAX("id") FROM ${admitted} = "last"."employeeId"
          AND "time" BETWEEN "last"."time" - ${CLOCKS_DIFFER_MS} AND "last"."time") AS "seen",
       (SELECT MAX("id") FROM ${admitted} = "last"."employeeId" AND "time" > :now) AS "ahead"
     FROM (
       SELECT "id" AS "employeeId",
         (SELECT "time" FROM ${admitted} = "Employees"."id" AND "time" <= :now
          ORDER BY "time" DESC LIMIT 1) AS "time"
       FROM "Employees") AS "last"`,
    { type: QueryTypes.SELECT, replacements: { now }, transaction: transactionInForce },
  );
  return new Map(
    rows.map(({ employeeId, seen, ahead }) => [employeeId, Math.max(seen ?? 0, ahead ?? 0) || undefined]),
  );
}
