import { QueryTypes } from "sequelize";
import { instantAt } from "../../core/helpers.ts";
import { EventType } from "../../core/vantel_event_info.ts";
import type { Connection } from "../database/connection.ts";

/** The clocks of two doors differ by less, and what is recorded of a passage later than that was read late. */
const CLOCKS_DIFFER_MS = 20_000;

/** Nobody passes two doors sooner after each other, and doors tell no shorter times. */
const APART_MS = 1000;

interface Admission {
  /** By the clock of the door. */
  time: number | null;
  createdAt: Date;
}

/**
 * Whether somebody was let in elsewhere since a passage that is recorded behind that admission. Who is heard of at once has
 * come from there, whatever the clocks of the doors say. These count for what was read late: then `heardAt` is 0.
 */
export function isOutrun(
  { time, heardAt }: Pick<Admission, "time"> & { heardAt: number },
  last: Admission,
  offset: number,
): boolean {
  const recordedAt = last.createdAt.getTime();
  const seenAt = instantAt(last.time ?? 0, offset, recordedAt);
  // What seems to lie ahead is from before the clocks were set back.
  return recordedAt > heardAt && seenAt <= Date.now() && seenAt + offset - (time ?? 0) >= APART_MS;
}

/** The records don't tell it. What is recorded together may have been read late. */
export function guessHeardAt({ createdAt, time }: Admission, offset: number): number {
  const recordedAt = createdAt.getTime();
  return recordedAt + offset - (time ?? 0) > CLOCKS_DIFFER_MS ? 0 : recordedAt - APART_MS;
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
