import type { ZoneRecord } from "../../models/entity.ts";
import { type ByParent, byParent } from "../../utils/byParent.ts";

/** A zone with the periods in effect there. A zone that finds none to inherit comes without them. */
type TreeZone = Omit<ZoneRecord, "parentId" | "periods"> & {
  /** It is 0 at the top of the tree. */
  parentId: number;
  periods?: ZoneRecord["periods"];
};

export type ZoneTree = ByParent<TreeZone>;

const { compare } = new Intl.Collator(["ru", "en"], { numeric: true, sensitivity: "base" });

export function zoneTree(zones: readonly ZoneRecord[]): ZoneTree {
  const sorted = zones.toSorted((a, b) => compare(a.name, b.name));
  const shown = sorted.map(({ parentId, periods, ...zone }) => ({
    ...zone,
    parentId: parentId ?? 0,
    ...((!zone.isPeriodInheritance || periods.length > 0) && { periods }),
  }));
  return byParent(shown);
}
