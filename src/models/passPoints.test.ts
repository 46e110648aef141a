/*
 * Checks that a controller gets one pass point however its first changes arrive, that a change
 * leaves alone what it doesn't name, and that refused changes store nothing. The table is emptied
 * before each test, so each one starts with no pass point for controller 1.
 */
import { beforeAll, beforeEach, expect, test } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import { insertSite } from "../../test/support/site.ts";
import type { Models } from "./registry.ts";

onBothEngines((database) => {
  let PassPoint: Models["PassPoint"];

  beforeAll(() => insertSite(database.models));
  beforeEach(async () => {
    ({ PassPoint } = database.models);
    await PassPoint.empty();
  });

  test("the first change of any kind makes the pass point, one for a controller", async () => {
    const changes = await Promise.all([
      PassPoint.changeName(1, "Gate"),
      PassPoint.changeState(1, true),
      PassPoint.change(1, 2, "outside", "Street", true),
    ]);
    // The first call made the row, and its answer shows it before the name was set, hence the
    // null.
    expect(changes[0]).toMatchObject({
      status: "OK",
      data: { name: null, state: false, insideEntityId: null },
    });
    expect(await PassPoint.readAll()).toMatchObject({
      data: [
        { name: "Gate", state: true, outsideEntitysId: 2, outZoneTitle: "Street", isActiveOutTitle: true },
      ],
    });
  });

  test("the zone 0 clears a side, and what is left out stays", async () => {
    await PassPoint.change(1, 1, "inside", "Hall", true);
    await PassPoint.change(1, 0, "inside");
    const hall = { insideEntityId: null, insZoneTitle: "Hall", isActiveInsTitle: true };
    expect(await PassPoint.getByControllerId(1)).toMatchObject({ data: hall });
    // Here undefined keeps the zone, null clears the title and false switches it off. The next two
    // calls set the zone alone and the title alone, so the expected row is put together from all
    // three.
    await PassPoint.change(1, undefined, "inside", null, false);
    await PassPoint.change(1, 2, "inside");
    await PassPoint.change(1, undefined, "inside", "Yard");
    const yard = { insideEntityId: 2, insZoneTitle: "Yard", isActiveInsTitle: false };
    expect(await PassPoint.getByControllerId(1)).toMatchObject({ data: yard });
  });

  test("what can't be done changes nothing", async () => {
    expect(await PassPoint.change(1, 1, "above")).toMatchObject({
      status: "ERROR",
      message: "Type point error.",
    });
    // None of these calls may leave a row behind, not even the one for controller 99, whose insert
    // fails. The final read confirms it.
    expect(await PassPoint.changeName(1, null)).toMatchObject({ data: [1, null] });
    expect(await PassPoint.changeName(99, "Nowhere")).toMatchObject({ status: "UNEXPTED_ERROR" });
    expect(await PassPoint.deleteByControllerId(1)).toMatchObject({ status: "ERROR_NOT_FOUND" });
    expect(await PassPoint.readAll()).toMatchObject({ status: "OK", data: [] });
  });
});
