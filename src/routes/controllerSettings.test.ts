/*
 * Drives the routes for a controller's settings, modes, mode zones, state and replacement against
 * one stored site. The tests share their rows and the controller object and build on each other:
 * names, modes, zones and the time zone saved by one are what later ones start from, so moving a
 * test or running it alone can change its outcome. Before each test the controller is fetched anew
 * and the journal emptied, but the database isn't reset.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { serveApi } from "../../test/support/api.ts";
import { idleConverter } from "../../test/support/devices.ts";
import { insertSite } from "../../test/support/site.ts";
import { AccessGateWayClass } from "../core/accessGatewayClass.ts";
import { type Controller, FireReason } from "../core/controllerClass.ts";
import type { ConvertorClass } from "../core/converterClass.ts";
import { VantelDeviceMangager } from "../core/deviceManager.ts";
import { models } from "../models/index.ts";
import { failure, ok } from "../utils/response.ts";

const manager = new VantelDeviceMangager({ models, accessGate: new AccessGateWayClass(models) });
let api: Awaited<ReturnType<typeof serveApi>>;
/** Its converter can't be reached. */
let controller: Controller;

beforeAll(async () => {
  api = await serveApi({ DeviceManager: manager });
  await insertSite(models);
  await addConverter(1);
  return api.close;
});

beforeEach(() => {
  controller = manager.converter.getController(1) as Controller;
  // Emptied in place, so that whoever holds this array goes on writing to the same one.
  api.journal.length = 0;
});

/**
 * Lists a converter under the id of its row and then loads the controllers stored for it. The last
 * test uses it for a second bus.
 */
async function addConverter(id: number): Promise<void> {
  const converter = idleConverter(models, { id, state: "ACTIVE", inSystem: true });
  manager.converter.workList.set(id, converter);
  await converter.loadControllers();
}

const times = { lockOpenTime: 5, waitForOpenTime: 2, waitForLoseTime: 7.5 };
const zone = { days: 31, from: 3_600_000, to: 7_200_000, active: true, mode: 2 };
/**
 * Two periods that differ only in their number. Tests below change the mode of both or add a
 * third.
 */
const zones = [1, 2].map((number) => ({ number, ...zone }));

// An unknown controller gets one key from the routes for settings and zones and another from the
// state switch. A name or description of 256 characters is already too long. Rows without a fifth
// column send no body.
test.each([
  ["GET", "/controller/9/params", 404, "CONVETER_GET_ERROR_NOT_FOUND"],
  ["GET", "/controller/x/params", 500, "CONVERTER_GET_ERROR_INVALID_DATA"],
  ["PUT", "/controller/9/modeZones", 404, "CONVETER_GET_ERROR_NOT_FOUND"],
  ["PUT", "/controller/9/state/1", 404, "CONTROLLER_GET_ERROR_NOT_FOUND"],
  ["PUT", "/controller/1/state/2", 500, "CONTROLLER_SWITCH_STATE_ERROR"],
  ["PUT", "/controller/1/params", 500, "CONTROLLER_ERROR_INVALID_DATA"],
  ["PUT", "/controller/1/params", 500, "CONTROLLER_ERROR_INVALID_DATA", { name: "N".repeat(256) }],
  ["PUT", "/controller/1/params", 500, "CONTROLLER_ERROR_INVALID_DATA", { desc: "D".repeat(256) }],
  ["PUT", "/controller/1/mode", 500, "CONTROLLER_SWITCH_MODE_ERROR"],
  ["PUT", "/controller/1/replace", 500, "CONTROLLER_REPLACE_ERROR_INVALID_DATA"],
  ["GET", "/controller/1/modeZones", 500, "GET_MODE_TIME_ZONES_ERROR"],
])("%s %s answers %i %s", async (method, path, status, messageCode, body?: object) => {
  expect(await api.send(method, path, body)).toMatchObject({ status, messageCode });
  // Failures too are journalled, under the same key as the answer and with the user.
  expect(api.journal.at(-1)).toMatchObject({ user: "root", messageKey: messageCode });
});

test("the settings of a controller that can't be reached are stored all the same, but for its modes", async () => {
  // The time zone and the block mode go out as text here; the row below must hold the zone as the
  // number 3.
  const changes = { name: "Gate", utcTimeZoneId: "3", isInverseDirection: true, activeGeneralTime: false };
  const modes = { blockMode: "1", securMode: true };
  const written = await api.send("PUT", "/controller/1/params", { ...changes, modes, lockTimeParams: times });
  // The answer echoes the body as it was sent, so the zone is still the text "3" in it.
  expect(written).toMatchObject({ messageCode: "CONTROLLER_PARAMS_UPDATE_OK", data: changes });
  expect(written.data).not.toHaveProperty("lockTimeParams");
  // The entry about the modes is written while the save is still under way, the one of the route
  // itself after it.
  expect(api.journal.map(({ messageKey }) => messageKey)).toEqual([
    "BLOCKMODE_CHANGE_ERROR",
    "CONTROLLER_PARAMS_UPDATE_OK",
  ]);
  // With nothing but modes in the body the save still succeeds, and the absent `modes` is the only
  // sign in the answer that they weren't taken.
  const repeated = await api.send("PUT", "/controller/1/params", { modes });
  for (const { data } of [written, repeated]) expect(data).not.toHaveProperty("modes");
  // Block mode 1 and a secure mode of true were asked for, yet both columns stay 0, because the
  // controller never took them.
  expect(await models.Controller.table.findById(1)).toMatchObject({
    name: "Gate",
    utcTimeZoneId: 3,
    inverseDirection: true,
    activeGeneralTime: false,
    blockMode: 0,
    securMode: 0,
  });

  const read = await api.send("GET", "/controller/1/params");
  expect(read).toMatchObject({ messageCode: "CONTROLLER_GET_OK", data: { ...changes, utcTimeZoneId: 3 } });
  expect(read.data).not.toHaveProperty("lockTimeParams");
  // Sends the whole card back as it was read, with single fields replaced. An undefined
  // `updatedAt` is left out of the JSON, so these saves carry no stamp to be compared.
  const sendBack = (record: object) =>
    api.send("PUT", "/controller/1/params", { ...(read.data as object), updatedAt: undefined, ...record });
  const unknownTimes = { lockOpenTime: "", waitForOpenTime: "", waitForLoseTime: "" };
  expect(await sendBack({ desc: "Yard" })).toMatchObject({ status: 200 });
  expect(await sendBack({ desc: "Back yard", lockTimeParams: unknownTimes })).toMatchObject({ status: 200 });
  expect(await models.Controller.table.findById(1)).toMatchObject({ name: "Gate", desc: "Back yard" });
  // Set by hand as if the times had been read earlier. Since the controller can't be reached now,
  // the card must show them as stale, with the 17 in a field of its own.
  controller.lastLockParams = { ...times, readAt: 17 };
  expect((await api.send("GET", "/controller/1/params")).data).toMatchObject({
    lockTimeParams: times,
    lockTimeParamsStale: true,
    lockTimeParamsReadAt: 17,
  });
});

test("modes that the controller refuses aren't told as updated, and stay as they were", async () => {
  const { commands } = manager.converter.workList.get(1) as ConvertorClass;
  // The modes are refused and the lock times accepted, so one save has both outcomes. Each stub
  // serves a single call.
  vi.spyOn(commands, "setMode").mockResolvedValueOnce(failure("ERROR_INVALID_HANDLE", "Refused"));
  vi.spyOn(commands, "setLockParams").mockResolvedValueOnce(ok("Done", times));
  const before = await models.Controller.table.findById(1);
  controller.setOnlineState();
  const body = { name: "Gate", lockTimeParams: times, modes: { blockMode: 2, securMode: false } };
  const { data } = await api.send("PUT", "/controller/1/params", body);
  // `modes` is missing because it was refused, and `updatedAt` is there although the body had
  // none: the save adds the new stamp itself.
  expect(data).toEqual({ name: "Gate", lockTimeParams: times, updatedAt: expect.any(String) });
  const { blockMode, securMode } = before ?? {};
  expect(await models.Controller.table.findById(1)).toMatchObject({ blockMode, securMode });
  // Later tests use the same controller object and count on its being offline.
  controller.setOfflineState(true);
});

test("only controllers that know block modes have mode zones and modes", async () => {
  const write = async (periods: object) =>
    (await api.send("PUT", "/controller/1/modeZones", periods)).messageCode;
  expect(await write(zones)).toBe("UPDATE_MODE_TIME_ZONES_ERROR");
  // The same two periods were refused just before, so this flag alone makes the difference. It
  // stays set for the tests that follow.
  Object.assign(controller.info, { subFlags: { hasBlockMode: true } });
  // A third period gets the whole list refused, not just the surplus one.
  expect(await write([...zones, { number: 3, ...zone }])).toBe("UPDATE_MODE_TIME_ZONES_ERROR");
  expect(await write(zones)).toBe("UPDATE_MODE_TIME_ZONES_OK");
  expect((await api.send("GET", "/controller/1/modeZones")).data).toEqual(zones);

  // A code that isn't a known block mode is refused, even next to a valid `securMode`.
  expect(await api.send("PUT", "/controller/1/mode", { blockMode: 7, securMode: false })).toMatchObject({
    messageCode: "CONTROLLER_SWITCH_MODE_ERROR",
  });
  // `securMode` isn't sent and so keeps its 0.
  expect(await api.send("PUT", "/controller/1/mode", { blockMode: 2 })).toMatchObject({ status: 200 });
  expect(await models.Controller.table.findById(1)).toMatchObject({ blockMode: 2, securMode: 0 });
});

test("hours that can't be stored don't keep the settings back, and aren't told as saved", async () => {
  const save = (name: string, modeZones: object[]) =>
    api.send<object>("PUT", "/controller/1/params", { name, modeZones });
  // Within the callback `zone` is the element of the list, not the constant above. The third
  // period added below is the constant.
  const others = zones.map((zone) => ({ ...zone, mode: 1 }));
  // The save as a whole succeeds: the name is stored, while the refused hours show only by their
  // absence in the answer and by a journal entry.
  expect((await save("Yard", [...others, { number: 3, ...zone }])).data).not.toHaveProperty("modeZones");
  expect(api.journal.map(({ messageKey }) => messageKey)).toContain("UPDATE_MODE_TIME_ZONES_ERROR");
  // Still the periods that the previous test stored.
  expect((await api.send("GET", "/controller/1/modeZones")).data).toEqual(zones);
  expect(await models.Controller.table.findById(1)).toMatchObject({ name: "Yard" });
  expect((await save("Gate", others)).data).toMatchObject({ modeZones: others });
  expect((await api.send("GET", "/controller/1/modeZones")).data).toEqual(others);
});

test("an older card overwrites nothing that was saved since, and what the door tells makes no card older", async () => {
  const open = async () =>
    (await api.send<{ name: string; updatedAt: string }>("GET", "/controller/1/params")).data;
  // This stamp is taken before all the changes below, and both the accepted and the refused saves
  // use it.
  const older = await open();
  const save = (path: string, body: object) =>
    api.send<{ updatedAt: string }>("PUT", `/controller/1/${path}`, body);
  // The body of this route is the list itself, so the stamp travels in the query.
  const saveZones = (updatedAt: string, mode: number) =>
    save(
      `modeZones?updatedAt=${updatedAt}`,
      zones.map((zone) => ({ ...zone, mode })),
    );
  // The read pointer and the fire mode are written as news from the door. Flipping the fire mode
  // twice leaves it as it was. None of this may move `updatedAt`, or the next save would be
  // refused.
  await models.Controller.setReadEventPointer(1, 7);
  await controller.props.updateModes({ fireMode: !controller.props.modes.fire });
  await controller.props.updateModes({ fireMode: !controller.props.modes.fire });

  // The first save with the old stamp passes and brings back a new one. From then on the old stamp
  // is outdated for the zones and for the settings alike.
  const { data } = await saveZones(older.updatedAt, 0);
  for (const refused of [
    await saveZones(older.updatedAt, 1),
    await save("params", { ...older, name: "Old" }),
  ])
    expect(refused).toMatchObject({ status: 409, messageCode: "RECORD_UPDATE_ERROR_OUTDATED" });
  // Both saves carry the same valid stamp and are sent together. The first moves `updatedAt`, so
  // the second, checked only when its turn comes, gets 409. Checked at once, both could pass.
  const two = ["Yard", "Lab"].map((name) => save("params", { name, updatedAt: data.updatedAt }));
  expect((await Promise.all(two)).map(({ status }) => status)).toEqual([200, 409]);
  expect(await open()).toMatchObject({ name: "Yard" });
  // Mode 0 is from the accepted save; the 1 of the refused one was never stored.
  expect((await api.send("GET", "/controller/1/modeZones")).data).toMatchObject([{ mode: 0 }, { mode: 0 }]);
  await save("params", { name: "Gate" });
});

// The cause of the evacuation decides the message: a sensor and a command have different keys,
// with the same status 423.
test.each([
  [FireReason.ON_BY_SENSOR, "FIRE_INPUT_CONTROL_LOCKED"],
  [FireReason.ON_BY_COMMAND, "FIRE_MODE_CONTROL_LOCKED"],
])(
  "of a door in evacuation by %i all can be changed that needn't reach it, else the answer is %s",
  async (reason, messageCode) => {
    controller.fireReason = reason;
    const save = (path: string, body: object) => api.send("PUT", `/controller/1/${path}`, body);
    const { data } = await api.send<object>("GET", "/controller/1/params");
    // These times equal the last known ones, which an earlier test left on the controller, so the
    // door needn't be reached for them.
    const renamed = { ...data, lockTimeParams: times, name: "Lobby", updatedAt: undefined };
    expect(await save("params", renamed)).toMatchObject({ status: 200, data: { lockTimeParams: times } });
    expect(await save("modeZones", zones)).toMatchObject({ status: 200 });
    // Each of these would have to change something at the door: `lockOpenTime` is 6 instead of 5,
    // or a mode is sent. The new name next to it must then not be stored either.
    for (const [path, body] of [
      ["params", { name: "Yard", lockTimeParams: { ...times, lockOpenTime: 6 } }],
      ["params", { name: "Yard", modes: { blockMode: 1 } }],
      ["mode", { blockMode: 0 }],
    ] as const)
      expect(await save(path, body)).toMatchObject({ status: 423, messageCode, data: { fireLock: true } });
    expect(await models.Controller.table.findById(1)).toMatchObject({ name: "Lobby", blockMode: 2 });
    // Ends the evacuation, so that the next case and the later tests can save again.
    controller.fireReason = FireReason.OFF_BY_COMMAND;
    await save("params", { name: "Gate" });
  },
);

test("a controller that is switched off shows it at once", async () => {
  // The state can be given as a number or, as further down, as a word.
  expect(await api.send("PUT", "/controller/1/state/0")).toMatchObject({
    messageCode: "CONTROLLER_SWITCH_STATE_OK",
  });
  expect(controller.status).toBe("DISACTIVE");
  await api.send("PUT", "/controller/1/state/active");
  // Switching on doesn't reach the controller by itself, so it shows as offline rather than
  // online.
  expect(controller.status).toBe("OFFLINE");
});

test("a device from another door takes over the name, the rights and the past of the door that it comes to", async () => {
  const line = { address: "10.0.0.6", port: 1000, connType: "TCP", state: "ACTIVE" };
  const { id: otherBus } = await models.Converter.table.insert(line);
  const device = { type: "G1", serial: "200", idOnBus: 4 };
  // The device is first a door of its own on the second bus, with a name, a pass point and another
  // entity, so that the test can tell what it gives up from what it keeps.
  const { data: moved } = await models.Controller.add({ ...device, name: "Yard", entityId: 2 }, otherBus);
  const { id } = moved as { id: number };
  await models.PassPoint.changeName(id, "Yard");
  await addConverter(otherBus);
  expect(manager.converter.workList.get(otherBus)?.controllersManager.listMap.size).toBe(1);

  // The serial of a stored device under another type is refused, and the valid replacement
  // afterwards still finds everything in place.
  expect(await api.send("PUT", "/controller/1/replace", { ...device, type: "G2" })).toMatchObject({
    messageCode: "CONTROLLER_ADD_ERROR_INVALID_DATA",
  });
  expect(await api.send("PUT", "/controller/1/replace", { id: 1, ...device, name: "Yard" })).toMatchObject({
    messageCode: "CONTROLLER_REPLACE_OK",
  });
  // One row is left. It keeps the id and serial of the moved device, and takes the name,
  // direction, time zone, entity and converter from controller 1.
  expect(await models.Controller.table.find()).toMatchObject([
    {
      id,
      serial: "200",
      name: "Gate",
      inverseDirection: true,
      utcTimeZoneId: 3,
      entityId: 1,
      converterId: 1,
    },
  ]);
  // Old passages now name the new controller id but keep pass point 1, so the history stays with
  // the door.
  const passages = await models.AccessGateWayEvent.table.find();
  expect(passages).toMatchObject([{ cntrlId: id, passPointId: 1 }]);
  expect(await models.PassPoint.table.find()).toMatchObject([{ id: 1, controllerId: id }]);
  // The lists in memory must follow the database: the second bus has lost the device, and the
  // first has it instead of controller 1.
  expect(manager.converter.workList.get(otherBus)?.controllersManager.listMap.size).toBe(0);
  expect([...(manager.converter.workList.get(1)?.controllersManager.listMap.keys() ?? [])]).toEqual([id]);
  expect(manager.converter.getController(id)?.props.name).toBe("Gate");
});
