/*
 * Joins zone rows with their controllers, the converters of those, and their periods, into the
 * records that the zone model returns. The caller passes the function that gives the periods, and
 * so decides whether a record shows a zone's own periods or those in effect.
 */
import { clockText } from "../../core/helpers.ts";
import type { ControllerRow } from "../controller.ts";
import type { ConverterRow } from "../converter.ts";
import type { EntityRow } from "../entity.ts";
import type { PeriodRow } from "../periods.ts";
import type { Models } from "../registry.ts";

/** A period with its times of day as HH:MM. */
export type ShownPeriod = Omit<PeriodRow, "from" | "to"> & { from: string | null; to: string | null };

/** A zone with the controllers at its doors and its periods. */
export interface ZoneRecord extends EntityRow {
  controllers: (ControllerRow & { converter: Omit<ConverterRow, "authKey"> | null })[];
  periods: ShownPeriod[];
}

export async function zoneRecords(
  { Controller, Converter }: Models,
  zones: readonly EntityRow[],
  periodsOf: (zone: EntityRow) => readonly PeriodRow[],
): Promise<ZoneRecord[]> {
  const controllersOf = await Controller.table.referring("entityId", zones);
  // The converters are loaded once for all zones. `authKey` is taken out here, before any record
  // is built, so spreading a converter can't bring it back.
  const converters = new Map(
    (await Converter.table.find()).map(({ authKey, ...converter }) => [converter.id as unknown, converter]),
  );
  return zones.map((zone) => ({
    ...zone,
    controllers: controllersOf(zone).map((controller) => ({
      ...controller,
      converter: converters.get(controller.converterId) ?? null,
    })),
    periods: periodsOf(zone).map(shownPeriod),
  }));
}

export function shownPeriod(period: PeriodRow): ShownPeriod {
  return { ...period, from: shownTime(period.from), to: shownTime(period.to) };
}

function shownTime(time: number | null): string | null {
  // The test is for null because 0 is a real time, midnight, and must give 00:00.
  return time === null ? null : clockText(time);
}
