/*
 * Sends requests to the routes that clear a controller's memory or read it back, and checks what
 * reaches the command layer and which status and message code come out. One converter is put in
 * the manager's work list by hand, with matching rows in the database. Where a test needs a result
 * from the queue, it stubs `queueControllerMaintenance` for a single call, so no maintenance work
 * is really queued.
 */
import { beforeAll, expect, test, vi } from "vitest";
import { serveApi } from "../../test/support/api.ts";
import { idleConverter } from "../../test/support/devices.ts";
import { AccessGateWayClass } from "../core/accessGatewayClass.ts";
import type { ConvertorClass } from "../core/converterClass.ts";
import { VantelDeviceMangager } from "../core/deviceManager.ts";
import { models } from "../models/index.ts";
import { failure, ok } from "../utils/response.ts";

const manager = new VantelDeviceMangager({ models, accessGate: new AccessGateWayClass(models) });
let api: Awaited<ReturnType<typeof serveApi>>;
let converter: ConvertorClass;

beforeAll(async () => {
  api = await serveApi({ DeviceManager: manager });
  const line = { address: "10.0.0.5", port: 1000, connType: "TCP", state: "ACTIVE" };
  const { id } = await models.Converter.table.insert(line);
  await models.Controller.table.insert({
    serial: "1",
    type: "W-2T Net",
    converterId: id,
    idOnBus: 2,
    inverseDirection: false,
  });
  // The routes reach the commands through this entry of the work list, so the spies below have to
  // be set on this very object.
  converter = idleConverter(models, { id, inSystem: true });
  manager.converter.workList.set(id, converter);
  // Vitest runs a function returned from `beforeAll` once the tests of the file are over.
  return api.close;
});

test.each([
  [{}, { cards: true, events: true }],
  [
    { cards: null, events: false },
    { cards: true, events: false },
  ],
  [{ cards: "true" }, { cards: false, events: true }],
])("a read-back asked for with %o reads %o", async (body, options) => {
  // The stub answers one call only. Earlier cases may have left their calls on the same spy, so
  // the last call is the one compared.
  const queue = vi.spyOn(converter.commands, "queueControllerMaintenance").mockReturnValueOnce(ok("queued"));
  const started = await api.send("POST", "/controller/1/import", body);
  expect(started).toMatchObject({ status: 200, messageCode: "IMPORT_DATA_START_OK" });
  expect(queue).toHaveBeenLastCalledWith(1, "import", options);
});

// `ERROR_BUSY` comes twice on purpose: with `busy: true` in its data the controller is told as
// busy, without it as offline.
test.each([
  [failure("ERROR_BUSY", "busy", { busy: true }), 500, "CONTROLLER_BUSY_ERROR"],
  [failure("ERROR_BUSY", "no line"), 500, "CONTROLLER_OFFLINE_ERROR"],
  [failure("ERROR_NOT_READY", "no flags"), 500, "CONTROLLER_OFFLINE_ERROR"],
  [failure("ERROR_ACCESS_DENIED", "fire", { fireLock: true }), 423, "FIRE_MODE_CONTROL_LOCKED"],
  [failure("ERROR_INVALID_ACCESS", "off"), 500, "CONTROLLER_ERROR_INVALID_DATA"],
  [ok("queued"), 200, "CLEAR_CONTROLLER_OK"],
])("a clear that ends with %o is answered %i %s", async (result, status, messageCode) => {
  vi.spyOn(converter.commands, "queueControllerMaintenance").mockReturnValueOnce(result);
  const answer = await api.send("POST", "/controller/1/clearMemory");
  expect(answer).toMatchObject({ status, messageCode });
  // It has only begun.
  expect(JSON.stringify(answer)).not.toContain("cleared successfully");
});

test("nothing to read, and controllers that nobody has, are told", async () => {
  const read = async (id: string, body = {}) =>
    (await api.send("POST", `/controller/${id}/import`, body)).messageCode;
  // Controller 1 exists, so this refusal comes from the options alone.
  expect(await read("1", { cards: false, events: false })).toBe("CONTROLLER_ERROR_INVALID_DATA");
  // "abc" can't be an id at all, while 999 is a proper one that no row has, and the two get
  // different codes.
  expect(await read("abc")).toBe("CONTROLLER_ERROR_WRONG_ID");
  expect(await read("999")).toBe("CONTROLLER_GET_ERROR_NOT_FOUND");
});
