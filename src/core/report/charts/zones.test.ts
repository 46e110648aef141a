/*
 * Checks which work zones follow from a person's access, their own rules and those of their
 * department, and how the screen's choice narrows them down. The table covers the rules that can
 * be resolved, a separate test those that throw.
 */
import { expect, test } from "vitest";
import { desiredZones, workZoneList, type ZoneList } from "./zones.ts";

/** Rules like { all: "yes", 3: "no" }. */
function rulesOf(flags: Record<string, string>) {
  // Object.entries puts numeric keys first, in ascending order, whatever order they are written
  // in, so a rule for all zones comes last here.
  return Object.entries(flags).map(([zone, isWorkZone]) => ({
    entityId: zone === "all" ? null : Number(zone),
    isWorkZone,
  })) as never[];
}

/**
 * Leaving the department out means that there is none, which throws as soon as a rule refers to
 * it. An empty record is a department without rules, which yields no zones.
 */
function listOf(accessTypeSource: string, own: Record<string, string>, department?: Record<string, string>) {
  const departmentsInfo = department ? [{ entities: rulesOf(department) }] : [];
  return workZoneList({
    accessTypeSource,
    parameters: rulesOf(own),
    departmentsInfo: departmentsInfo as never,
  });
}

test.each<[source: string, own: Record<string, string>, department: Record<string, string>, zones: ZoneList]>(
  [
    ["allow", { all: "yes" }, {}, ["all"]],
    ["allow", { all: "no" }, { all: "yes" }, []],
    ["allow", {}, { all: "yes" }, []],
    ["allow", { all: "department" }, { 7: "yes", 3: "yes", 4: "no" }, [3, 7]],
    ["department", {}, { all: "no", 5: "yes" }, []],
    ["department", {}, { 3: "department", 4: "no" }, [3]],
    ["entity", { 7: "yes", 5: "department", 2: "department" }, { 5: "no", 2: "yes" }, [2, 7]],
    ["entity", { 7: "department" }, { all: "yes" }, [7]],
    ["entity", { 7: "department" }, {}, []],
    ["never", { all: "yes" }, { all: "yes" }, []],
  ],
)("who has the access %s with %j, in a department with %j, works in %j", (source, own, department, zones) => {
  expect(listOf(source, own, department)).toEqual(zones);
});

test("a rule that nothing resolves is a failure", () => {
  // Two rules for other zones don't settle zone 7. A department's only rule would, as it is
  // applied to whatever zone is asked about.
  expect(() => listOf("entity", { 7: "department" }, { 2: "yes", 5: "yes" })).toThrow();
  expect(() => listOf("entity", { 7: "department" })).toThrow();
  expect(() => listOf("allow", { all: "department" })).toThrow();
});

test("the screen's choice narrows the work zones down", () => {
  expect(desiredZones([3, 7], [3])).toEqual([3]);
  expect(desiredZones([3, 7], ["all"])).toEqual([3, 7]);
  expect(desiredZones(null, ["all"])).toEqual([]);
  expect(desiredZones(null, [3, 5])).toEqual([3, 5]);
  // Undefined says that no zone is left, whereas the empty list above stands for all zones.
  expect([desiredZones([7], [3]), desiredZones(null, [])]).toEqual([undefined, undefined]);
});
