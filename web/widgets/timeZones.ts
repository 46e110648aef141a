import type { TimeZone } from "../../src/routes/utcTimeZones.ts";
import { askUntilOk } from "../runtime/polls.ts";

/** The zones by their ids. */
export const TIMEZONE_FILE: Record<number, TimeZone> = {};

/** Fills every select that has the attribute `data-timezone`. */
export async function getUtcTimeZones(callback?: (isDone: true) => void): Promise<void> {
  const zones = await askUntilOk<TimeZone[]>("utcTimeZones");
  for (const zone of zones) TIMEZONE_FILE[zone.id] = zone;
  for (const select of document.querySelectorAll("select[data-timezone]"))
    select.replaceChildren(...zones.map(({ id, zoneName }) => new Option(zoneName ?? "", String(id))));
  callback?.(true);
}
