/*
 * Checks which of the zones 1, 2 and 3 count as work zones when a person's own rules meet those of
 * the department.
 */
import { expect, test } from "vitest";
import { workZonesOf } from "./workZones.ts";

type Flags = Record<number, string | null>;

/** Rules by their zones, of which 0 is all. */
function rules(flags: Flags) {
  return Object.entries(flags).map(([zone, isWorkZone]) => ({ entityId: Number(zone) || null, isWorkZone }));
}

// A second own rule changes the outcome: "department" for zone 3 alone takes over all the
// department's zones, but beside a "no" for zone 2 it takes over zone 3 only.
test.each<[own: Flags, department: Flags | undefined, workZones: number[]]>([
  [{ 0: "yes" }, undefined, [1, 2, 3]],
  [{ 0: "yes", 2: "no" }, undefined, [1, 2, 3]],
  [{ 1: "department", 2: "yes" }, { 0: "yes", 1: "no" }, [2]],
  [{ 3: "department", 2: "no" }, { 0: "yes" }, [3]],
  [{ 3: "department", 2: "no" }, { 1: "yes" }, []],
  [{ 3: "department" }, { 0: "yes" }, [1, 2, 3]],
  [{ 1: "department", 2: "department" }, undefined, []],
  [{ 1: "department", 2: "yes" }, { 1: "department" }, [2]],
  [{}, { 2: "yes" }, [2]],
])("rules %o in a department with %o", (own, department, workZones) => {
  const isWorkZone = workZonesOf({
    accessTypeSource: "department",
    parameters: rules(own),
    departmentsInfo: department ? [{ entities: rules(department) }] : [],
  } as never);
  expect([1, 2, 3].filter(isWorkZone)).toEqual(workZones);
});
