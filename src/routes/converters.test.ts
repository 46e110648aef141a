import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { serveApi } from "../../test/support/api.ts";
import { AccessGateWayClass } from "../core/accessGatewayClass.ts";
import { VantelDeviceMangager } from "../core/deviceManager.ts";
import { models } from "../models/index.ts";
import { failure } from "../utils/response.ts";

const manager = new VantelDeviceMangager({ models, accessGate: new AccessGateWayClass(models) });
let api: Awaited<ReturnType<typeof serveApi>>;

beforeAll(async () => {
  api = await serveApi({ DeviceManager: manager });
  return async () => {
    await manager.stop();
    await api.close();
  };
});

afterEach(async () => {
  vi.restoreAllMocks();
  for (const { id } of await models.Converter.table.find()) await manager.deleteConverter(id);
  api.journal.length = 0;
});

/** Nobody listens there. */
const line = { type: "TCP", address: "127.0.0.1", port: 9 };
const add = (fields: object = {}) =>
  api.send<{ id: number }>("POST", "/converter", { info: {}, line, ...fields });
const stored = () => models.Converter.table.find();

test("a typed-in converter is stored with the fields that it may have", async () => {
  const info = { serial: "S/N:00214", type: "K480-WEB" };
  const body = { id: 4, name: "Gate", state: "DISACTIVE", info, props: { usbSerial: "A1" } };
  const added = await add({ ...body, line: { ...line, port: "1000", authKey: "SECRET" } });
  expect(added).toMatchObject({ status: 200, messageCode: "CONVERTER_ADD_OK", data: { name: "Gate" } });
  expect(await stored()).toMatchObject([
    {
      id: added.data.id,
      name: "Gate",
      desc: "",
      state: "ACTIVE",
      port: 1000,
      connType: "TCP",
      serial: "00214",
      type: "K480-WEB",
      usbSerial: "A1",
    },
  ]);
  const table = await api.send("GET", "/converters?start=0&length=9&search[value]=gate");
  expect(table.data).toMatchObject({
    recordsTotal: 1,
    data: [{ id: added.data.id, line: { authKeySet: true } }],
  });
  const lists = [added, table, await api.send("GET", "/converters/inSystem"), api.journal];
  expect(JSON.stringify(lists)).not.toContain("SECRET");
});

test.each([
  { line: { ...line, type: "CARRIER PIGEON" } },
  { line: { ...line, address: ["127.0.0.1"] } },
  { line: undefined },
  { info: "K480" },
])("a body with %o is refused", async (fields) => {
  expect(await add(fields)).toMatchObject({ status: 500, messageCode: "CONVERTER_ADD_ERROR_INVALID_DATA" });
  expect(await stored()).toEqual([]);
});

test.each([0, 65_536, "80a", -1, 1.5, null])("the port %s is refused", async (port) => {
  const refused = await add({ line: { ...line, port } });
  expect(refused).toMatchObject({ status: 500, messageCode: "CONVERTER_ADD_ERROR" });
  expect(refused.message).toContain("STATUS: [ERROR_INVALID_DATA]");
  expect(await stored()).toEqual([]);
});

test("one place has one converter, which comes back when the pool has lost it", async () => {
  const { id } = (await add()).data;
  expect(await add()).toMatchObject({ status: 500, messageCode: "CONVERTER_ADD_ERROR_ALREADY_ASSING" });
  await manager.converter.workList.get(id)?.dispose();
  manager.converter.workList.delete(id);
  expect(await add()).toMatchObject({ messageCode: "CONVERTER_ADD_OK", data: { id } });
  expect(manager.converter.workList.has(id)).toBe(true);
});

test("a key of the proxy server is kept once, and told to nobody", async () => {
  const register = (authorizationKey?: unknown) =>
    api.send("POST", "/converter", {
      line: { type: "PROXY", address: "error", port: "error", authorizationKey },
    });
  for (const key of ["K1", "K1", "K2"]) {
    const added = await register(key);
    expect(added).toMatchObject({ messageCode: "CONVERTER_ADD_OK" });
    expect(JSON.stringify([added, api.journal])).not.toContain(key);
  }
  for (const key of [undefined, "", "A B", "A\nB", "A\u0000", 7])
    expect(await register(key)).toMatchObject({
      status: 500,
      messageCode: "CONVERTER_ADD_ERROR_INVALID_DATA",
    });
  expect(manager.connectionSettings.proxy.keysArr).toEqual(["K1", "K2"]);
  expect(await stored()).toEqual([]);
});

test("a converter is renamed, and keeps its place behind a proxy server", async () => {
  const { id } = (await add()).data;
  const change = (changes: object, path: string | number = id) =>
    api.send("PUT", `/converter/${path}`, { name: "Yard", desc: "", ...changes });
  expect(await change({ line: { ...line, port: 10 } })).toMatchObject({ messageCode: "CONVERTER_UPDATE_OK" });
  expect(await change({ line: { type: "PROXY", port: 11 } })).toMatchObject({ status: 200 });
  expect(await stored()).toMatchObject([{ name: "Yard", port: 10, connType: "PROXY" }]);
  expect(await change({ line: { ...line, port: 0 } })).toMatchObject({
    messageCode: "CONVERTER_UPDATE_ERROR",
  });
  expect((await change({ line }, 999)).message).toContain("STATUS: [ERROR_INVALID_PARAMETER]");
  expect(await api.send("PUT", `/converter/${id}`)).toMatchObject({
    messageCode: "CONVERTER_UPDATE_ERROR_INVALID_DATA",
  });
  expect(await stored()).toMatchObject([{ port: 10 }]);
});

test("a converter is switched off and on", async () => {
  const { id } = (await add()).data;
  const switchTo = async (state?: string) =>
    (await api.send("POST", `/converter/${id}/state`, { state })).messageCode;
  expect(await switchTo("disactive")).toBe("CONVERTER_STATE_SET_OK");
  expect(await stored()).toMatchObject([{ state: "DISACTIVE" }]);
  expect(await switchTo("on")).toBe("CONVERTER_STATE_SET_ERROR");
  expect(await switchTo()).toBe("CONVERTER_STATE_SET_ERROR_INVALID_DATA");
  expect(await api.send("POST", "/converter/999/state", { state: "ACTIVE" })).toMatchObject({ status: 404 });
});

test("nobody takes the line away from a converter that gets new firmware", async () => {
  const { id } = (await add()).data;
  const converter = manager.converter.workList.get(id);
  if (!converter) throw new Error("no converter");
  converter.firmwareUpdating = true;
  const moved = { info: {}, line: { ...line, port: 10 } };
  for (const refused of [
    await api.send("PUT", `/converter/${id}`, moved),
    await api.send("PUT", `/converter/${id}/replace`, moved),
    await api.send("POST", `/converter/${id}/state`, { state: "DISACTIVE" }),
    await api.send("DELETE", `/converter/${id}`),
  ])
    expect(refused.message).toContain("STATUS: [ERROR_BUSY]");
  expect(await stored()).toMatchObject([{ id, port: line.port, state: "ACTIVE" }]);
  converter.firmwareUpdating = false;
});

test("deleting a converter that isn't stored says so", async () => {
  const { status, message } = await api.send("DELETE", "/converter/999");
  expect(status).toBe(500);
  expect(message).toMatch(/ CONVERETR S\/N: \[null\] STATUS: \[ERROR_NOT_FOUND\]/);
});

test("trial converters get ports in a row", async () => {
  const fill = (body: object) =>
    api.send("POST", "/converter/default", { ip: "127.0.0.1", port: 5000, ...body });
  expect(await fill({ qty: 3 })).toMatchObject({ messageCode: "CONVERTER_DEFAULT_SET_OK" });
  expect((await stored()).map(({ name, port }) => `${name} ${port}`)).toEqual([
    "Stub: 0 5000",
    "Stub: 100 5001",
    "Stub: 200 5002",
  ]);
  expect(await fill({})).toMatchObject({ messageCode: "CONVERTER_DEFAULT_SET_ERROR" });
});

/** An old converter with two controllers, and the row of the one that takes its place. */
async function replacement() {
  const { id } = (await add({ name: "Gate" })).data;
  for (const serial of ["1", "2"])
    await models.Controller.add({ serial, type: "G1", idOnBus: Number(serial) }, id);
  const replace = () =>
    api.send("PUT", `/converter/${id}/replace`, { info: {}, line: { ...line, port: 10 } });
  const holders = async () => (await models.Controller.table.find()).map(({ converterId }) => converterId);
  return { id, replace, holders };
}

test("a new converter takes over the name and the controllers of the old one", async () => {
  const { id, replace, holders } = await replacement();
  expect(await replace()).toMatchObject({ messageCode: "CONVERTER_REPLACE_OK", data: [] });
  const [row, ...others] = await stored();
  expect([row?.name, row?.port, others]).toEqual(["Gate", 10, []]);
  expect(await holders()).toEqual([row?.id, row?.id]);
  expect([...manager.converter.workList.keys()]).toEqual([row?.id]);
  expect(row?.id).not.toBe(id);
  await vi.waitFor(() =>
    expect(manager.converter.workList.get(row?.id ?? 0)?.controllersManager.listMap.size).toBe(2),
  );
  const outcomes = api.journal.filter(({ module }) => module === "CONVERTER_ROUTE").slice(1);
  expect(outcomes.map(({ user, messageKey }) => `${user} ${messageKey}`)).toEqual([
    "core CONVERTER_DELETE_OK",
    "root CONVERTER_REPLACE_OK",
  ]);
});

test("when the controllers can't be moved, the new converter goes again", async () => {
  const { id, replace, holders } = await replacement();
  vi.spyOn(models.Controller, "replaceConverter").mockResolvedValue(failure("ERROR", "Locked"));
  expect(await replace()).toMatchObject({ status: 500, messageCode: "CONVERTER_REPLACE_ERROR" });
  expect(await stored()).toMatchObject([{ id, state: "ACTIVE" }]);
  expect(await holders()).toEqual([id, id]);
  expect([...manager.converter.workList.keys()]).toEqual([id]);
});

test("no converter is deleted with its controllers", async () => {
  const { replace, holders } = await replacement();
  const { table } = models.Controller;
  vi.spyOn(models.Controller, "replaceConverter").mockImplementation(async (_oldId, newId) => {
    await table.update({ converterId: newId ?? 0 }, { serial: "1" });
    return failure("ERROR", "Half of them");
  });
  expect(await replace()).toMatchObject({ messageCode: "CONVERTER_REPLACE_AND_DELETE_ERROR" });
  expect(await holders()).toHaveLength(2);
});
