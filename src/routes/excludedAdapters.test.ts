import { beforeAll, expect, test, vi } from "vitest";
import { serveApi } from "../../test/support/api.ts";
import { AccessGateWayClass } from "../core/accessGatewayClass.ts";
import { VantelDeviceMangager } from "../core/deviceManager.ts";
import { assaignSystemSettings } from "../core/global.ts";
import { setting } from "../core/settings.ts";
import { SytemSettingsClass } from "../core/systemSettingsClass.ts";
import { models } from "../models/index.ts";
import { failure } from "../utils/response.ts";

const port = { path: "/dev/ttyUSB7", vendorId: "0403", productId: "6001", serialNumber: "A/1" };
const manager = new VantelDeviceMangager({ models, accessGate: new AccessGateWayClass(models) }, async () => [
  port,
]);
let api: Awaited<ReturnType<typeof serveApi>>;

beforeAll(async () => {
  api = await serveApi({ DeviceManager: manager });
  const settings = await SytemSettingsClass.build(models);
  assaignSystemSettings(settings);
  await settings.setBatch({ usb_adapters_excluded: '["A/1","B2","C3"]' });
  await manager.init();
  return async () => {
    await manager.stop();
    await api.close();
  };
});

test("excluded adapters are listed with the converters that lost their ports, and taken off the list", async () => {
  const place = { address: port.path, port: 230_400, connType: "SERIAL", serial: "7", state: "DISACTIVE" };
  const { id } = await models.Converter.table.insert(place);
  const listed = await api.send("GET", "/excluded-adapters");
  expect(listed).toMatchObject({ status: 200, messageCode: "EXCLUDED_ADAPTERS_GET_OK" });
  expect(listed.message).toMatch(/ QTY: \[3\]$/);
  expect(listed.data).toEqual([
    {
      serial: "A/1",
      ports: [{ path: port.path, productId: "6001" }],
      converter: { id, serial: "7", inSystem: true, inList: false },
    },
    { serial: "B2", ports: [], converter: null },
    { serial: "C3", ports: [], converter: null },
  ]);

  const clear = (path: string) => api.send("DELETE", `/excluded-adapters${path}`);
  vi.spyOn(models.SystemSetting, "set").mockResolvedValueOnce(failure("ERROR", "Locked"));
  expect(await clear("/A%2F1")).toMatchObject({ status: 500, messageCode: "UNEXPTED_ERROR" });
  expect(await clear("/A%2F1")).toMatchObject({ messageCode: "EXCLUDED_ADAPTERS_CLEAR_OK", data: ["A/1"] });
  expect(manager.converter.workList.get(id)?.props.serial).toBe("7");
  expect(setting("usb_adapters_excluded")).toBe('["B2","C3"]');
  const unknown = { status: 404, messageCode: "EXCLUDED_ADAPTERS_NOT_FOUND", data: [] };
  expect(await clear("/A%2F1")).toMatchObject(unknown);
  expect(await clear("")).toMatchObject({ data: ["B2", "C3"] });
  expect(await clear("")).toMatchObject({ messageCode: "EXCLUDED_ADAPTERS_CLEAR_OK", data: [] });
});
