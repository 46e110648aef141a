import { EventType } from "../core/vantel_event_info.ts";
import type { Step } from "./changes.ts";

/** The clocks of two doors differ by less. */
const CLOCKS_DIFFER_MS = 20_000;

/** No place is further ahead of UTC: a later time is from before a clock was set back. */
const FURTHEST_AHEAD_MS = 14 * 60 * 60 * 1000;

/**
 * Older versions told by the times of the records where people are, and marked none that was read late. The plus keeps SQLite
 * from an index by which it would look up a million rows one by one.
 */
export const v_2_8: Step = {
  async up(schema) {
    if (!(await schema.tables()).has("AccessGateWayEvents")) return;
    const readLate = `"id" IN (
      SELECT "id" FROM (
        SELECT "id", MAX("time") OVER (PARTITION BY +"employeeId" ORDER BY "id") - "time" AS "lateness"
        FROM "AccessGateWayEvents"
        WHERE "instant" IS NULL AND "type" = ${EventType.EVENT_KEY_FOUND_DOOR_UNLOCKED}
          AND "time" <= ${Date.now() + FURTHEST_AHEAD_MS}) AS "admissions"
      WHERE "lateness" > ${CLOCKS_DIFFER_MS})`;
    await schema.fill("AccessGateWayEvents", "hasGoneOn", true, readLate);
  },
  async down() {},
};
