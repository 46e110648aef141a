import { beforeAll, expect, test } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import { insertSite } from "../../test/support/site.ts";

onBothEngines((database) => {
  beforeAll(() => insertSite(database.models));

  test("a card has one slot in a controller, wherever it is written", async () => {
    const { ControllerMemory } = database.models;
    const pair = { identifierId: 1, controllerId: 1 };
    const before = Date.now();
    const slots = [0, 8, 16].map((memoryFrom) => ({ ...pair, memoryFrom, memoryTo: memoryFrom + 7 }));
    await Promise.all(slots.map((slot) => ControllerMemory.createOrUpdateIdentifier(slot)));
    expect(await ControllerMemory.getIdentifiersQtyByCntrl(1)).toMatchObject({ data: 1 });
    expect(await ControllerMemory.getIdentifierByCntrlId(1)).toMatchObject({
      data: [{ memoryFrom: 16, memoryTo: 23, configIdentifier: "" }],
    });
    const configIdentifier = { accessTypeSource: "ever", activePeriodMask: null } as const;
    await ControllerMemory.createOrUpdateIdentifier({ ...slots[0], ...pair, configIdentifier } as never);
    const [slot] = await ControllerMemory.table.find();
    expect(slot).toMatchObject({ memoryFrom: 0, configIdentifier });
    expect(slot?.updateTime).toBeGreaterThanOrEqual(before);

    expect(await ControllerMemory.getCntrlIdByIdentifier(1)).toMatchObject({ data: [{ controllerId: 1 }] });
    expect(await ControllerMemory.getCntrlIdByIdentifier(2)).toMatchObject({ status: "OK", data: [] });
    expect(await ControllerMemory.deleteIdentArrByCntr(1, [])).toMatchObject({ status: "OK", data: 0 });
    expect(await ControllerMemory.deleteIdentifier(pair)).toMatchObject({ data: pair });
    expect(await ControllerMemory.deleteIdentifier(pair)).toMatchObject({ status: "ERROR_NOT_FOUND" });
  });
});
