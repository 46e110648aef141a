import type { ZoneRecord } from "../../../models/entity.ts";
import { groupBy } from "../../../utils/groupBy.ts";

/** A zone with the periods in effect there. One that finds none to inherit comes without. */
type TreeZone = Omit<ZoneRecord, "parentId" | "periods"> & {
  /** 0 at the top. */
  parentId: number;
  periods?: ZoneRecord["periods"];
};

/** By the ids of the parents, and below them by position. */
export type ZoneTree = Record<number, Record<number, TreeZone>>;

const { compare } = new Intl.Collator(["ru", "en"], { numeric: true, sensitivity: "base" });

export function zoneTree(zones: readonly ZoneRecord[]): ZoneTree {
  const sorted = zones.toSorted((a, b) => compare(a.name, b.name));
  const shown = sorted.map(({ parentId, periods, ...zone }) => ({
    ...zone,
    parentId: parentId ?? 0,
    ...((!zone.isPeriodInheritance || periods.length > 0) && { periods }),
  }));
  const groups = groupBy(shown, ({ parentId }) => parentId);
  return Object.fromEntries(Array.from(groups, ([parentId, group]) => [parentId, { ...group }]));
}
