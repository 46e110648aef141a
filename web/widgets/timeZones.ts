import type { TimeZone } from "../../src/routes/utcTimeZones.ts";
import { QueryAjax } from "../runtime/requests.ts";

/** The zones by their ids. */
export const TIMEZONE_FILE: Record<number, TimeZone> = {};

/** Fills every select that has the attribute `data-timezone`. */
export async function getUtcTimeZones(callback?: (isDone: true) => void): Promise<void> {
  const { ok, reply } = await QueryAjax<TimeZone[]>({ url: "utcTimeZones", method: "GET" });
  if (!ok) return;
  const zones = reply.data ?? [];
  for (const zone of zones) TIMEZONE_FILE[zone.id] = zone;
  for (const select of document.querySelectorAll("select[data-timezone]"))
    select.replaceChildren(...zones.map(({ id, zoneName }) => new Option(zoneName ?? "", String(id))));
  callback?.(true);
}
