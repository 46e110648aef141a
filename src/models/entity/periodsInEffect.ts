import type { EntityRow } from "../entity.ts";
import type { PeriodRow } from "../periods.ts";
import type { Models } from "../registry.ts";

type Zone = Pick<EntityRow, "id" | "parentId" | "isPeriodInheritance">;

/** Answers for each of the zones the periods in effect there, or nothing where it finds none to inherit. */
export async function periodsInEffect(
  { Entity, Period }: Models,
  zones: readonly Zone[],
): Promise<(zone: Zone) => PeriodRow[] | undefined> {
  const tree = await Entity.table.find({ columns: ["id", "parentId", "isPeriodInheritance"] });
  const byId = new Map(tree.map((zone) => [zone.id as number | null, zone]));
  const sources = zones.flatMap((zone) => periodSource(zone, byId) ?? []);
  const ownPeriodsOf = await Period.table.referring("entityId", sources);
  return (zone) => {
    const source = periodSource(zone, byId);
    return source && ownPeriodsOf(source);
  };
}

/**
 * The zone itself, or its nearest ancestor that doesn't inherit. Zones can be each other's ancestors; then there is
 * none.
 */
function periodSource(zone: Zone, zones: ReadonlyMap<number | null, Zone>): Zone | undefined {
  const seen = new Set<number>();
  let source: Zone | undefined = zone;
  while (source?.isPeriodInheritance && !seen.has(source.id)) {
    seen.add(source.id);
    source = zones.get(source.parentId);
  }
  return source?.isPeriodInheritance ? undefined : source;
}

/** Makes these the own periods of the zones, in place of any that they have. */
export async function replacePeriods(
  { Period }: Models,
  zones: readonly Zone[],
  periods: readonly PeriodRow[],
): Promise<void> {
  await Period.table.delete({ entityId: zones.map(({ id }) => id) });
  const copies = zones.flatMap(({ id: entityId }) =>
    periods.map(({ number, days, from, to, active }) => ({ number, days, from, to, active, entityId })),
  );
  await Period.table.insertAll(copies);
}
