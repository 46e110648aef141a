import { instantAt } from "../helpers.ts";
import type { IncomingEvent } from "./types.ts";

/** By instants the events of different doors can be compared, and those of a door with what was done here. */
export function instantOf({ heardAt, time, utcTimeZoneInfo }: IncomingEvent): number {
  return heardAt ?? instantAt(time, utcTimeZoneInfo.GMTOffset, Date.now());
}
