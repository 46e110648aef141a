import { instantAt } from "../helpers.ts";
import type { IncomingEvent } from "./types.ts";

/** By instants the events of different doors can be compared, and those of a door with what was done here. */
export function instantOf({ instant, time, utcTimeZoneInfo }: IncomingEvent): number {
  return instant ?? instantAt(time, utcTimeZoneInfo.GMTOffset, Date.now());
}
