import { instantAt } from "../helpers.ts";
import type { IncomingEvent } from "./types.ts";

/** By instants the events of different doors can be compared, and those of a door with what was done here. */
export function instantOf({ time, utcTimeZoneInfo }: IncomingEvent): number {
  return instantAt(time, utcTimeZoneInfo.GMTOffset, Date.now());
}
