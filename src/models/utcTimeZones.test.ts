/*
 * Runs the time zone model on a real database: offsets read by id come in milliseconds, zones are
 * searched by seconds, and the table is filled only when empty.
 */
import { expect, test } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";

onBothEngines((database) => {
  test.each([
    [24, 20_700_000],
    [4, -34_200_000],
    [15, 0],
  ])("zone %i is %i ms from UTC", async (id, offset) => {
    expect(await database.models.utcTimeZone.getGMTOffset(id)).toMatchObject({ status: "OK", data: offset });
  });

  test("finds a zone by its offset, and says when there is none", async () => {
    const { utcTimeZone } = database.models;
    // `String(-0)` is "0", so negative zero still matches the text stored for UTC.
    expect(await utcTimeZone.getAllByPrm(-0)).toMatchObject({ data: [{ id: 15, zoneName: "UTC" }] });
    expect(await utcTimeZone.getAllByPrm(-9000)).toMatchObject({ status: "OK", data: [] });
    expect(await utcTimeZone.getGMTOffset(39)).toMatchObject({ status: "ERROR_NOT_FOUND" });
  });

  test("a table with any row is left alone, an empty one is filled", async () => {
    const { utcTimeZone } = database.models;
    // Ids 1 to 37 go and one of 38 rows stays, enough for `default` to insert nothing.
    await utcTimeZone.table.delete({ id: [...Array(37).keys()].map((index) => index + 1) });
    await utcTimeZone.default();
    expect(await utcTimeZone.table.count()).toBe(1);
    await utcTimeZone.empty();
    await utcTimeZone.default();
    expect(await utcTimeZone.table.count()).toBe(38);
  });
});
