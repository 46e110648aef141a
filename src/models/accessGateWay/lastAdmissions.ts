import { QueryTypes } from "sequelize";
import { EventType } from "../../core/vantel_event_info.ts";
import type { Connection } from "../database/connection.ts";

/** The record of the admission that tells where each employee is, by the ids of the employees. */
export async function lastAdmissions({ sequelize, transactionInForce }: Connection) {
  const rows = await sequelize.query<{ employeeId: number; id: number | null }>(
    `SELECT "id" AS "employeeId",
       (SELECT "id" FROM "AccessGateWayEvents"
        WHERE "employeeId" = "Employees"."id" AND "type" = ${EventType.EVENT_KEY_FOUND_DOOR_UNLOCKED} AND NOT "hasGoneOn"
        ORDER BY "id" DESC LIMIT 1) AS "id"
     FROM "Employees"`,
    { type: QueryTypes.SELECT, transaction: transactionInForce },
  );
  return new Map(rows.map(({ employeeId, id }) => [employeeId, id]));
}
