/*
 * Sends firmware files over HTTP and reads the status that pages poll, with a device manager that
 * drives one of two stored converters. The tests share the server, the rows and the module-wide
 * `firmwareGlobal`, so their order matters: refused requests must leave the status idle, then the
 * driver's refusal leaves an error there, and the last test writes the progress by hand.
 */
import { beforeAll, expect, test } from "vitest";
import { serveApi } from "../../test/support/api.ts";
import { idleConverter, listController } from "../../test/support/devices.ts";
import { AccessGateWayClass } from "../core/accessGatewayClass.ts";
import { firmwareGlobal, firmwareSetResult } from "../core/converterClass.ts";
import { VantelDeviceMangager } from "../core/deviceManager.ts";
import { models } from "../models/index.ts";

const manager = new VantelDeviceMangager({ models, accessGate: new AccessGateWayClass(models) });
let api: Awaited<ReturnType<typeof serveApi>>;

beforeAll(async () => {
  api = await serveApi({ DeviceManager: manager });
  const line = { address: "10.0.0.5", port: 1000, connType: "TCP", state: "ACTIVE" };
  for (const serial of ["100", "200"]) {
    // Relies on the ids being given out as 1 and 2, in the order of the serials; the paths in the
    // tests use these numbers.
    const { id } = await models.Converter.table.insert({ ...line, serial });
    await models.Controller.table.insert({
      serial,
      type: "W-2T Net",
      converterId: id,
      idOnBus: 2,
      inverseDirection: false,
    });
    const converter = idleConverter(models, { id, serial, inSystem: true });
    listController(converter, { id, serial });
    // The other one is stored and isn't driven.
    if (id === 1) manager.converter.workList.set(id, converter);
  }
  // Vitest calls the returned function when the tests are done.
  return api.close;
});

const status = async () => (await api.send("GET", "/converter/firmware/status")).data;

/**
 * An empty name leaves the file out, and the form then holds just the text field. Field "0" is the
 * one the route looks for.
 */
function upload(path: string, name = "new.rom", field = "0") {
  const form = new FormData();
  form.append("file_upload", "1");
  if (name) form.append(field, new Blob([new Uint8Array(20)]), name);
  return api.send("POST", path, form);
}

// "new.rom.bin" ends in ".bin", and "rom" has no extension at all. Controller 9 isn't stored;
// controller 2 is, but nobody drives its converter.
test.each([
  ["/converter/abc/firmware", "new.rom", 500, "CONVERTERS_ID_ERROR_INVALID_DATA"],
  ["/converter/1/firmware", "", 500, "CONVERTER_FIRMWARE_FILE_ERROR_INVALID_DATA"],
  ["/converter/1/firmware", "new.rom.bin", 500, "CONVERTER_FIRMWARE_FILE_ERROR_TYPE"],
  ["/converter/2/firmware", "new.rom", 404, "CONVETER_GET_ERROR_NOT_FOUND"],
  ["/controller/abc/firmware", "new.rom", 500, "CONTROLLER_ERROR_WRONG_ID"],
  ["/controller/1/firmware", "rom", 500, "CONVERTER_FIRMWARE_FILE_ERROR_TYPE"],
  ["/controller/9/firmware", "new.rom", 404, "CONTROLLER_GET_ERROR_NOT_FOUND"],
  ["/controller/2/firmware", "new.rom", 404, "CONVERTER_GET_ERROR_NOT_FOUND"],
])("POST %s with the file '%s' answers %i %s", async (path, file, code, messageCode) => {
  expect(await upload(path, file)).toMatchObject({ status: code, messageCode });
  // None of these requests may get as far as starting an update.
  expect(await status()).toEqual({ status: "idle", percent: 0 });
});

test("an upload that the driver refuses shows why in the status, until the next one", async () => {
  // The name in capitals passes. The answer is 200 because the route just begins the update; the
  // driver's refusal reaches the status afterwards.
  expect(await upload("/controller/1/firmware", "NEW.ROM")).toMatchObject({
    status: 200,
    messageCode: "CONTROLLER_FIRMWARE_UPDATE_START",
  });
  const refused = { status: "error", percent: null, converterId: 1 };
  const message = expect.stringContaining("Конвертер отключён");
  expect(await status()).toEqual({ ...refused, serial: "100", message });
  // The stored refusal stays the same, and the status tells it in the language of whoever asks.
  await api.send("PUT", "/user/info", { lang: "en" });
  expect(await status()).toMatchObject({
    message: "The converter isn't connected. Connect it, and try again",
  });
});

test("nobody's upload disturbs one that goes on", async () => {
  // Pretends that an update is running, at 40 of 100 for converter 1.
  firmwareGlobal.updating = true;
  firmwareSetResult("progress", 40, 100, 1);
  for (const device of ["converter", "controller"]) {
    const second = await upload(`/${device}/1/firmware`);
    expect(second.messageCode).toBe(`${device.toUpperCase()}_FIRMWARE_UPDATE_ERROR`);
    expect(second.message).toContain("Обновление прошивки уже выполняется");
  }
  expect(await status()).toMatchObject({ status: "progress", percent: 40 });
  // The result still says "progress", but with nothing running it is told as idle.
  firmwareGlobal.updating = false;
  expect(await status()).toEqual({ status: "idle", percent: 0 });
});
