/*
 * Takes the mode periods of controller 1 through their whole life with `createUpdate` and
 * `getById`: an empty table, a first list, a second list and two refused inputs. The steps share
 * the stored rows, so their order matters.
 */
import { beforeAll, expect, test } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import { insertSite } from "../../test/support/site.ts";

onBothEngines((database) => {
  beforeAll(() => insertSite(database.models));

  test("later periods change the stored ones of the same numbers and add none", async () => {
    const { ModePeriods } = database.models;
    await ModePeriods.empty();
    const period = { number: 1, days: 127, from: 0, to: 86_340_000, active: true, mode: 2 };
    expect(await ModePeriods.getById(1)).toMatchObject({
      status: "ERROR_NOT_FOUND",
      message: "Periods for controller id [1] not found",
    });
    expect(await ModePeriods.createUpdate(1, [period])).toMatchObject({
      status: "OK",
      data: [{ cntrlId: 1 }],
    });
    // Number 1 is stored and gets mode 0. Number 2 has no row, so its update matches nothing, and
    // the read below still finds one period.
    const changes = [
      { ...period, mode: 0 },
      { ...period, number: 2 },
    ];
    expect(await ModePeriods.createUpdate(1, changes)).toMatchObject({ status: "OK" });
    expect(await ModePeriods.getById(1)).toEqual({
      status: "OK",
      message: "Get modes periods done successfully",
      data: [{ ...period, mode: 0 }],
    });
    expect(await ModePeriods.createUpdate(1, [])).toMatchObject({ status: "ERROR" });
    expect(await ModePeriods.createUpdate(1, null)).toMatchObject({ status: "ERROR_INVALID_DATA" });
  });
});
