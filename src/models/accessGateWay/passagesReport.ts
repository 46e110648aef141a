/*
 * Folds counts grouped by zone, pass point, controller and direction into a report nested by zone
 * and then by door. It runs no queries: names come from the lists and maps handed in. Entries are
 * made when a group first needs them, quantities are added up at both levels, and sorting comes
 * last.
 */
import { EventSource } from "../../core/vantel_event_info.ts";
import type { ControllerRow } from "../controller.ts";
import type { EntityRow } from "../entity.ts";
import type { PassPointRow } from "../passPoints.ts";

/** How often a zone was entered and left. */
interface Passages {
  inside: number;
  outside: number;
}

interface PointPassages extends Passages {
  passPoint: { id: number | null; name: string | null };
  controller: Pick<ControllerRow, "name" | "serial"> | null;
}

interface ZonePassages extends Passages {
  entity: { id: number | null; name: string | null };
  /** One entry for each pass point or, where a door has none, for each controller. */
  passPoints: PointPassages[];
}

export interface PassagesReport {
  /**
   * The sum of the quantities, not the number of zones.
   */
  recordsTotal: number;
  result: ZonePassages[];
}

interface Group {
  entityId: number | null;
  passPointId: number | null;
  cntrlId: number | null;
  direction: number;
  quantity: number;
}

type Zone = Pick<EntityRow, "id" | "name">;

interface Referred {
  zones: Zone[];
  passPoints: ReadonlyMap<number | null, PassPointRow>;
  controllers: ReadonlyMap<number | null, ControllerRow>;
}

export function zonePassages(groups: Group[], { zones, passPoints, controllers }: Referred): PassagesReport {
  const zoneNames = new Map(zones.map(({ id, name }) => [id as number | null, name]));
  // Groups without a zone share the entry under null.
  const entries = new Map<number | null, ZonePassages & { points: Map<string, PointPassages> }>();
  let recordsTotal = 0;
  for (const { entityId, passPointId, cntrlId, direction, quantity } of groups) {
    const zone = entry(entries, entityId, () => ({
      entity: { id: entityId, name: zoneNames.get(entityId) ?? null },
      inside: 0,
      outside: 0,
      passPoints: [],
      points: new Map(),
    }));
    // The prefix keeps pass point 4 apart from controller 4. Groups of one point from several
    // controllers share an entry.
    const point = entry(
      zone.points,
      passPointId === null ? `door ${cntrlId}` : `point ${passPointId}`,
      () => {
        const stored = passPoints.get(passPointId);
        // The point's own controller goes before the one named by the group.
        const controller = controllers.get(stored?.controllerId ?? null) ?? controllers.get(cntrlId);
        return {
          passPoint: { id: passPointId, name: stored?.name ?? null },
          controller: controller ? { name: controller.name, serial: controller.serial } : null,
          inside: 0,
          outside: 0,
        };
      },
    );
    recordsTotal += quantity;
    // Groups of 5 entries and 3 exits at one point add 5 and 3 to the point and to its zone, and 8
    // to the total.
    for (const passages of [zone, point]) {
      if (direction === EventSource.EVENT_SOURCE_INSIDE) passages.inside += quantity;
      if (direction === EventSource.EVENT_SOURCE_OUTSIDE) passages.outside += quantity;
    }
  }
  // Drops the map that served the lookups and fills the list from it.
  const result = Array.from(entries.values(), ({ points, ...zone }) => ({
    ...zone,
    passPoints: [...points.values()].sort(comparePassPoints),
  }));
  return { recordsTotal, result: result.sort(compareZones) };
}

const { compare } = new Intl.Collator("ru");

function comparePassPoints(a: PointPassages, b: PointPassages): number {
  return (
    compare(a.passPoint.name ?? "", b.passPoint.name ?? "") ||
    compare(displayName(a), displayName(b)) ||
    (a.passPoint.id ?? 0) - (b.passPoint.id ?? 0)
  );
}

function compareZones({ entity: a }: ZonePassages, { entity: b }: ZonePassages): number {
  // The entry without a zone goes last. Past this check both ids are numbers.
  if (a.id === null || b.id === null) return Number(a.id === null) - Number(b.id === null);
  return compare(a.name ?? "", b.name ?? "") || a.id - b.id;
}

function displayName({ controller }: PointPassages): string {
  return controller?.name || controller?.serial || "";
}

/**
 * The value returned is the one in the map, so what callers add to it is kept.
 */
function entry<Key, Value>(map: Map<Key, Value>, key: Key, make: () => Value): Value {
  const value = map.get(key) ?? make();
  map.set(key, value);
  return value;
}
