import { QueryTypes } from "sequelize";
import { EventType } from "../../core/vantel_event_info.ts";
import type { Connection } from "../database/connection.ts";

/** The clocks of two doors differ by less, and what is heard of a passage later than that was read late. */
const CLOCKS_DIFFER_MS = 20_000;

/** Nobody passes two doors sooner after each other, and doors tell no shorter times. */
const APART_MS = 1000;

/** Both times are those of the site's wall clock. */
interface Admission {
  /** By the clock of the door. */
  time: number | null;
  heardAt: number;
}

/**
 * Whether somebody was let in elsewhere since an admission that is recorded behind that one. Who passes two doors is seen in
 * their order, whatever their clocks say. These count for what was read late: long after it, or together with the other one.
 */
export function isOutrun({ time, heardAt }: Admission, last: Admission): boolean {
  const doorTime = time ?? 0;
  const isLate = heardAt - doorTime > CLOCKS_DIFFER_MS || heardAt - last.heardAt < APART_MS;
  const seenAt = Math.min(last.time ?? 0, last.heardAt);
  // What seems to lie ahead is from before the clocks were set back.
  return isLate && seenAt <= heardAt && seenAt - doorTime >= APART_MS;
}

const admitted = `"AccessGateWayEvents" WHERE "type" = ${EventType.EVENT_KEY_FOUND_DOOR_UNLOCKED} AND "employeeId"`;

/**
 * Each employee's last admissions by the clocks of the doors and by the order in which they were recorded. Times that seem to lie
 * ahead are from before the clocks were set back, so that there the order counts alone.
 */
export async function lastAdmissions({ sequelize, transactionInForce }: Connection, now: number) {
  const rows = await sequelize.query<{ latest: number | null; newest: number | null }>(
    `SELECT "latest",
       (SELECT MAX("id") FROM ${admitted} = "last"."employeeId" AND "time" >= -${CLOCKS_DIFFER_MS} +
         COALESCE((SELECT "time" FROM "AccessGateWayEvents" WHERE "id" = "latest"), :now)) AS "newest"
     FROM (
       SELECT "id" AS "employeeId",
         (SELECT "id" FROM ${admitted} = "Employees"."id" AND "time" <= :now
          ORDER BY "time" DESC LIMIT 1) AS "latest"
       FROM "Employees") AS "last"`,
    { type: QueryTypes.SELECT, replacements: { now }, transaction: transactionInForce },
  );
  return rows.flatMap(({ latest, newest }) => [latest ?? [], newest ?? []].flat());
}
