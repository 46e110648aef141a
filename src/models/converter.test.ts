import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import type { Models } from "./registry.ts";

onBothEngines((database, dialect) => {
  let models: Models;
  let Converter: Models["Converter"];
  const line = { address: "10.0.0.9", port: 1000, connType: "TCP" };

  beforeEach(async () => {
    ({ models } = database);
    ({ Converter } = models);
    await Converter.empty();
  });

  afterEach(() => void vi.restoreAllMocks());

  async function add(props: object = {}): Promise<number> {
    const { data } = await Converter.add({ ...line, ...props });
    return (data as { id: number }).id;
  }

  test.each([
    [{ address: "" }, "address is null or empty"],
    [{ address: undefined }, "address is null or empty"],
    [{ port: 0 }, "port is null or empty"],
    [{ port: undefined }, "port is null or empty"],
  ])("a converter with %j is refused", async (props, reason) => {
    const refusal = { status: "ERROR_INVALID_DATA", message: expect.stringContaining(reason) };
    expect(await Converter.add({ ...line, ...props } as never)).toMatchObject(refusal);
    expect(await Converter.getInSystem()).toMatchObject({ status: "ERROR_NOT_FOUND", data: [] });
  });

  test("is switched on when it is added, and its key stays inside", async () => {
    const id = await add({ authKey: "secret" });
    const listed = await Converter.getInSystem();
    expect(listed).toMatchObject({ data: [{ id, state: "ACTIVE", status: "CREATED", usbSerial: null }] });
    expect(JSON.stringify(listed)).not.toContain("secret");
    expect(await Converter.getProps(id)).toMatchObject({ data: { authKey: "secret" } });
  });

  test("takes over a whole record, but neither its id nor what is no column", async () => {
    const id = await add({ name: "Gate" });
    const record = { id: 777, desc: "by the road", unknown: 1, createdAt: new Date(0) };
    expect(await Converter.updateProps(id, record)).toMatchObject({ status: "OK", data: [1] });
    expect(await Converter.getProps(id)).toMatchObject({ data: { id, name: "Gate", desc: "by the road" } });
    expect(await Converter.updateProps(id, { port: 0 })).toMatchObject({ status: "ERROR_INVALID_DATA" });
    expect(await Converter.updateProps(id + 1, record)).toMatchObject({ status: "ERROR", data: [0] });
  });

  test("knows two ways to write each state", async () => {
    const id = await add();
    expect(await Converter.setState(id, "Active")).toMatchObject({ message: "Wrong state: Active" });
    expect(await Converter.setState(id, "disactive")).toMatchObject({ status: "OK" });
    expect(await Converter.getProps(id)).toMatchObject({ data: { state: "DISACTIVE" } });
    expect(await Converter.setState(id + 1, "ACTIVE")).toMatchObject({ status: "ERROR_NOT_FOUND" });
  });

  test("is found by its endpoint or its serial", async () => {
    await add({ serial: "7" });
    await add({ serial: "7" });
    const found = { status: "OK", data: true };
    const unknown = { status: "ERROR_NOT_FOUND", data: false };
    expect(await Converter.checkEndpointOnEntry(line.address, line.port)).toMatchObject(found);
    expect(await Converter.checkEndpointOnEntry(line.address, 1)).toMatchObject(unknown);
    expect(await Converter.checkBySerial(7)).toMatchObject(found);
    expect(await Converter.checkBySerial("")).toMatchObject(unknown);
  });

  test("the filler adds as many as it is told", async () => {
    expect(await Converter.fillDefault("10.0.0.1", 5000, 2)).toMatchObject({ status: "OK" });
    expect(await Converter.getInSystem()).toMatchObject({
      data: [
        { serial: "0", port: 5000, name: "Stub: 0" },
        { serial: "1", port: 5001, name: "Stub: 100" },
      ],
    });
  });

  test("is deleted with its controllers, also where nothing deletes their mode periods", async () => {
    await keepModePeriods();
    const id = await add();
    const { id: controllerId } = await models.Controller.table.insert({
      idOnBus: 2,
      type: "G1",
      inverseDirection: false,
      converterId: id,
    });
    await models.ModePeriods.createUpdate(controllerId, [{ number: 1, days: 127, mode: 2 }]);
    const event = { type: "EVENT_OPENED_WITH_BUTTON", type_num: 0, addrInBank: 0, time: 1 };
    await models.ControllerEvent.pushBatch([{ ...event, controller_id: controllerId }]);
    await models.AccessGateWayEvent.push({ number: 0, direction: 0, type: 0, cntrlId: controllerId });

    expect(await Converter.delete(id)).toMatchObject({ status: "OK" });
    for (const { table } of [models.Controller, models.ModePeriods, models.ControllerEvent])
      expect(await table.count()).toBe(0);
    expect(await models.AccessGateWayEvent.table.find()).toMatchObject([{ cntrlId: null }]);
    expect(await Converter.delete(id)).toMatchObject({ status: "ERROR_NOT_FOUND" });
  });

  /** Makes the table as databases have it that an older version migrated. */
  async function keepModePeriods() {
    const { sequelize } = models.connection;
    await sequelize.query('DROP TABLE "ModePeriods"');
    const id = dialect === "sqlite" ? "INTEGER PRIMARY KEY AUTOINCREMENT" : "SERIAL PRIMARY KEY";
    await sequelize.query(
      `CREATE TABLE "ModePeriods" ("id" ${id}, "number" INTEGER, "days" INTEGER, "from" INTEGER, "to" INTEGER,
        "active" BOOLEAN, "mode" INTEGER, "cntrlId" INTEGER REFERENCES "Controllers" ("id"))`,
    );
  }
});
