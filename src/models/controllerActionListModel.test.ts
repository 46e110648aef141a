import { beforeAll, expect, test } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import { insertSite } from "../../test/support/site.ts";

onBothEngines((database) => {
  const texts = { accessType: '{"accessTypeSource":"ever"}', statusFlags: '{"blo\u0441ked":true}' };

  beforeAll(async () => {
    await insertSite(database.models);
    const { Identifier, ControllerAction } = database.models;
    await Identifier.table.insertAll([{ number: "00000000000A" }, { number: "00000000000B" }]);
    await ControllerAction.table.insertAll(
      [1, 2, 3].map((identifierId) => ({ ...texts, identifierId, controllerId: 1 })),
    );
  });

  test("lists a controller's actions with their cards, whatever is searched", async () => {
    const { ControllerAction } = database.models;
    const query = { limit: 2, offset: 0, whereLike: "nothing" };
    const sorted = { ...query, order: [["Identifier", "number", "asc"]] };
    const page = await ControllerAction.getAllByCntrlIdAndFilter(sorted, 1);
    expect(page).toMatchObject({
      data: {
        recordsTotal: 3,
        recordsFiltered: 3,
        data: [
          { ...texts, identifier: { id: 2, number: "00000000000A" }, createdAt: expect.any(Date) },
          { identifier: { id: 3 } },
        ],
      },
    });
    const byRule = { ...query, order: [["accessType", "desc"]] };
    expect(await ControllerAction.getAllByCntrlIdAndFilter(byRule, 1)).toMatchObject({ status: "OK" });
    const beyond = { ...sorted, offset: 3 };
    expect(await ControllerAction.getAllByCntrlIdAndFilter(beyond, 1)).toMatchObject({ data: [] });
    expect(await ControllerAction.getAllByCntrlIdAndFilter(query, 1)).toMatchObject({
      status: "ERROR_INVALID_PARAMETER",
    });
  });

  test("deletes what it is told, and no more", async () => {
    const { ControllerAction } = database.models;
    const left = async () => (await ControllerAction.table.find()).map(({ id }) => id);
    expect(await ControllerAction.delete(2, 1)).toMatchObject({ status: "OK" });
    expect(await ControllerAction.deleteAll(1, [2, 3])).toMatchObject({ status: "OK" });
    expect(await left()).toEqual([1, 2, 3]);
    expect(await ControllerAction.deleteOne({ identifierId: 1, controllerId: 1 })).toMatchObject({
      data: texts,
    });
    expect(await ControllerAction.deleteOne({ identifierId: 1, controllerId: 1 })).toMatchObject({
      message: "Memory cell for identfier:[1] in controller:[1]",
    });
    expect(await ControllerAction.deleteAllByIdnId(1)).toMatchObject({ status: "ERROR_NOT_FOUND" });
    expect(await ControllerAction.deleteAllByIdnId(2)).toMatchObject({ status: "OK" });
    expect(await left()).toEqual([3]);
    expect(await ControllerAction.deleteAllByCntrlId(1)).toMatchObject({ data: 1 });
    expect(await ControllerAction.deleteAllByCntrlId(1)).toMatchObject({ status: "OK", data: 0 });
  });
});
