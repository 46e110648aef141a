/*
 * Checks how access rules are stored, replaced, deleted and announced, with the table emptied
 * before each test while the site's rows stay. The three places declared at the top are shared by
 * the tests: employee 1 everywhere, employee 1 in zone 1, and department 1. Rules are mostly
 * prepared through `changeAccess` and then checked through answers or by reading the table
 * directly.
 */
import { beforeAll, beforeEach, expect, test } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import { listenTo } from "../../test/support/events.ts";
import { insertSite } from "../../test/support/site.ts";
import type { Models } from "./registry.ts";

onBothEngines((database) => {
  let Parameter: Models["Parameter"];
  const everywhere = { employeeId: 1 };
  const inZone = { employeeId: 1, entityId: 1 };
  const ofDepartment = { departmentId: 1 };

  beforeAll(async () => {
    await insertSite(database.models);
    Parameter = database.models.Parameter;
  });
  beforeEach(() => Parameter.empty());

  test("an owner has one rule for a zone, and one for all zones", async () => {
    const schedule = { accessTypeSource: "schedule", activePeriodMask: 5, isWorkZone: "yes" };
    for (const place of [everywhere, ofDepartment]) await Parameter.changeAccess({ ...place, ...schedule });
    // Both calls start together for the same place. The first inserts and answers with the row;
    // the second waits its turn, finds that row and answers with the number of changed rows, [1].
    const results = await Promise.all(
      [inZone, inZone].map((place) => Parameter.changeAccess({ ...place, ...schedule })),
    );
    expect(results).toMatchObject([{ data: inZone }, { data: [1] }]);
    // No mask is given here, so the stored 5 gives way to null, while the rule for all zones keeps
    // its own.
    await Parameter.changeAccess({ ...inZone, accessTypeSource: "never", isWorkZone: "no" });
    expect(await Parameter.getByEmployee(1)).toMatchObject({
      data: [
        { entityId: null, ...schedule },
        { entityId: 1, accessTypeSource: "never", activePeriodMask: null },
      ],
    });
  });

  test.each([
    [{ accessType: "allow", employeeId: 1 }, 2],
    [{ accessType: "allow", departmentId: 1 }, 1],
    [{ accessType: "entity", employeeId: 1 }, 1],
    [{ accessType: "department", employeeId: 1 }, 2],
    [{ accessType: "allow", employeeId: 777 }, "ERROR_NOT_FOUND"],
    [{ accessType: "department", departmentId: 1 }, "ERROR_INVALID_PARAMETER"],
    [{ accessType: "allow" }, "ERROR_INVALID_PARAMETER"],
    [{ accessType: "entity" }, "ERROR_INVALID_PARAMETER"],
    [{ accessType: "all", employeeId: 1 }, "ERROR_INVALID_PARAMETER"],
  ])("%j replaces %s rules", async (replaced, expected) => {
    for (const place of [everywhere, inZone, ofDepartment]) await Parameter.changeAccess(place);
    const { status, data } = await Parameter.deleteParameters(replaced);
    expect(status === "OK" ? data : status).toBe(expected);
    // An expected status turns into NaN as a number, which falls back to 0, so all three rules
    // must remain. For "allow" of employee 1, the expected 2 leaves 3 - 2 = 1.
    expect(await Parameter.table.count()).toBe(3 - (Number(expected) || 0));
  });

  test("new settings replace the rules of their owner with the source, or nothing changes", async () => {
    const { Employee, Entity } = database.models;
    const other = (await Entity.table.insert({ name: "Yard" })).id;
    const rules = async () => {
      const found = await Parameter.table.findAll({ employeeId: 1 });
      return found.map(({ entityId, accessTypeSource }) => [entityId, accessTypeSource]);
    };
    const source = async () => (await Employee.table.findById(1))?.accessTypeSource;
    const zone = (id: number, access: string) => ({ id, access, workZone: "yes" });

    // This rule belongs to the department and must outlast every replacement made for the
    // employee; the last line counts it.
    await Parameter.changeAccess({ ...ofDepartment, accessTypeSource: "ever" });
    await Parameter.replaceAccess(everywhere, { accessType: "allow", workZone: "yes", access: "ever" });
    expect(await rules()).toEqual([[null, "ever"]]);
    const zones = [zone(1, "never"), zone(other, "schedule")];
    await Parameter.replaceAccess(everywhere, { accessType: "entity", objectsSettings: zones });
    // Only zone 1 is named, so the other zone keeps its rule. The rule of zone 1 is deleted and
    // inserted anew, which is why it comes second in the expected list.
    await Parameter.replaceAccess(everywhere, { accessType: "entity", objectsSettings: [zone(1, "ever")] });
    expect(await rules()).toEqual([
      [other, "schedule"],
      [1, "ever"],
    ]);
    // The insert fails on zone 777 after the old rules were deleted. That two rules are still
    // found shows that the deletes were undone as well.
    const broken = { accessType: "entity", objectsSettings: [zone(1, "never"), zone(777, "ever")] } as const;
    expect(await Parameter.replaceAccess(everywhere, broken)).not.toMatchObject({ status: "OK" });
    expect(await rules()).toHaveLength(2);
    await Parameter.replaceAccess(everywhere, { accessType: "department" });
    expect([await source(), await rules()]).toEqual(["department", []]);
    expect(await Parameter.table.count(ofDepartment)).toBe(1);
  });

  test("listeners hear whose rules are new", async () => {
    const heard = listenTo(Parameter);
    expect(await Parameter.eventUpdate({ departmentId: 1 })).toMatchObject({ status: "OK" });
    expect(await Parameter.eventUpdate({})).toMatchObject({ status: "ERROR_INVALID_PARAMETER" });
    // Two calls, one event: the call without an owner is refused before the listeners are told.
    expect(heard.take()).toEqual(["PARAMETER_UPDATE OK"]);
    expect(heard.results).toMatchObject([{ data: { departmentId: 1, employeeId: null } }]);
  });
});
