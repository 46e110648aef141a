/*
 * Returns all rows of the time zone table in one reply, without paging or filters.
 */
import { models } from "../models/index.ts";
import type { UtcTimeZoneRow } from "../models/utcTimeZones.ts";
import type { Json } from "./frame/json.ts";
import { type Answer, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

export type TimeZone = Json<UtcTimeZoneRow>;

export const router = createRouter();

router.get(
  "/utcTimeZones",
  route("UTC_TIME_ZONE", "UTC_TIME_ZONE_GET", "failures", async (): Promise<Answer> => {
    // The table is read directly and a failure arrives as an exception, so it is caught here to be
    // answered under this route's own key.
    try {
      return { key: "TIME_ZONE_GET_OK", data: await models.utcTimeZone.table.findAll() };
    } catch (error) {
      return { key: "TIME_ZONE_GET_ERROR", details: `   MESSAGE: [${(error as Error).message}]` };
    }
  }),
);
