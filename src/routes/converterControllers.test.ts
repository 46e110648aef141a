/*
 * Checks how controllers are added to a converter, moved between two, deleted and told to open
 * their door. Each converter has a row in the database and an object in the pool under the same
 * id, so a test can look at both sides. The first two tests build up state through a simulated
 * scan. The later tables write the ids 1 and 2 into their paths, and so rely on the order in which
 * the setup creates the converters.
 */
import { beforeAll, expect, test, vi } from "vitest";
import { serveApi } from "../../test/support/api.ts";
import { idleConverter, listController } from "../../test/support/devices.ts";
import { useSettings } from "../../test/support/settings.ts";
import { AccessGateWayClass } from "../core/accessGatewayClass.ts";
import type { ConvertorClass } from "../core/converterClass.ts";
import { VantelDeviceMangager } from "../core/deviceManager.ts";
import { models } from "../models/index.ts";
import { failure } from "../utils/response.ts";

const manager = new VantelDeviceMangager({ models, accessGate: new AccessGateWayClass(models) });
let api: Awaited<ReturnType<typeof serveApi>>;
/** Neither is polled. */
let first: ConvertorClass;
let second: ConvertorClass;

beforeAll(async () => {
  api = await serveApi({ DeviceManager: manager });
  // The awaits run one after the other, so the active converter gets id 1 and the other id 2.
  [first, second] = [await addConverter("ACTIVE"), await addConverter("DISACTIVE")];
  return api.close;
});

async function addConverter(state: "ACTIVE" | "DISACTIVE"): Promise<ConvertorClass> {
  const line = { address: "10.0.0.5", port: 1000, connType: "TCP" };
  // The row comes first, because the database gives the id under which the converter then enters
  // the pool.
  const { id } = await models.Converter.table.insert({ ...line, state });
  const converter = idleConverter(models, { id, state, inSystem: true, serial: `C${id}` });
  manager.converter.workList.set(id, converter);
  return converter;
}

/** Lets a scan find a controller, and answers its row. */
function find(converter: ConvertorClass, serial: number, hasBlockMode = false) {
  // Serial 7 becomes id 267 on bus address 7, outside the system. The id is only a provisional
  // one; the stored controller gets its own.
  const found = { id: 260 + serial, serial, type: "G1", idOnBus: serial, inSystem: false };
  // The route refuses a controller whose flags aren't known, so even empty ones have to be set.
  // The subflags decide whether mode periods are stored.
  Object.assign(listController(converter, found).info, { flags: {}, subFlags: { hasBlockMode } });
  // The request body names the converter that made the find, since the route looks up the passport
  // there.
  return { ...found, name: "Gate", desc: "", converter: { id: converter.props.id } };
}

const listed = ({ controllersManager }: ConvertorClass) => [...controllersManager.listMap.keys()];

test("a found controller is stored, and goes to the next converter that finds it", async () => {
  // Without automatic clearing, a new controller comes with the offer of maintenance. The second
  // test turns the setting on and expects no offer.
  useSettings({ controller_auto_clear_after_add: false });
  const added = await api.send<{ id: number }>(
    "POST",
    `/converter/${first.props.id}/controller`,
    find(first, 7),
  );
  expect(added).toMatchObject({
    messageCode: "CONTROLLER_CONVERTER_ADD_OK",
    data: { serial: "7", name: "Gate", state: "ACTIVE", isNew: true, offerMaintenance: true },
  });
  const { id } = added.data;
  // The provisional id is gone from the list, and only the id from the database is left.
  expect(listed(first)).toEqual([id]);
  // Controller 7 was found without block mode, so no periods are stored with it.
  expect(await models.ModePeriods.table.count()).toBe(0);

  // The same serial on the other converter is a move: the id stays, isNew is false, and nothing is
  // offered. This time it has block mode, which brings the two default periods checked below.
  const moved = await api.send("POST", `/converter/${second.props.id}/controller`, find(second, 7, true));
  expect(moved).toMatchObject({ data: { id, isNew: false, offerMaintenance: false } });
  expect(moved.message).toMatch(/ \(контроллер переподключён с другого конвертера\)$/);
  // The move also takes the controller out of the list of the first converter, which must not go
  // on serving it.
  expect([listed(first), listed(second)]).toEqual([[], [id]]);
  expect(await models.ModePeriods.table.find()).toMatchObject([{ to: 86_340_000 }, { to: 86_340_000 }]);

  // A known serial with another type is refused, and the stored row stays with the second
  // converter.
  const otherModel = { ...find(first, 7), type: "G2" };
  expect(await api.send("POST", `/converter/${first.props.id}/controller`, otherModel)).toMatchObject({
    messageCode: "CONTROLLER_CONVERTER_ADD_ERROR_INVALID_DATA",
  });
  expect(await models.Controller.table.findById(id)).toMatchObject({ converterId: second.props.id });
});

test("a deleted controller is in no list any more", async () => {
  useSettings({ controller_auto_clear_after_add: true });
  const added = await api.send<{ id: number }>(
    "POST",
    `/converter/${first.props.id}/controller`,
    find(first, 8),
  );
  expect(added).toMatchObject({ data: { isNew: true, offerMaintenance: false } });
  const { id } = added.data;
  // Puts the same id into the list of the other converter as well, so the deletion has to clear
  // both and not just the one in the path.
  listController(second, { id, serial: "8" });
  const remove = () => api.send("DELETE", `/converter/${first.props.id}/controller/${id}`);
  expect(await remove()).toMatchObject({ messageCode: "CONTROLLER_DELETE_OK" });
  expect([...listed(first), ...listed(second)]).not.toContain(id);
  const again = await remove();
  // The second attempt finds no stored row. The serial is looked up for the message all the same
  // and comes out as null.
  expect(again).toMatchObject({ status: 404, messageCode: "CONTROLLER_CONVERTER_DELETE_ERROR_NOT_FOUND" });
  expect(again.message).toMatch(/CONTROLLER S\/N: \[null\]$/);
});

// Converter 0 is no id, 9 doesn't exist, 1 is active but busy, 2 is disactive. The last body has
// only a direction, which isn't enough to add a controller.
test.each([
  ["/converter/0/controller/1/door", 500, "CONTROLLER_CONVERTER_OPEN_DOOR_ERROR_INVALID_DATA"],
  ["/converter/9/controller/1/door", 404, "CONVETER_GET_ERROR_NOT_FOUND"],
  ["/converter/1/controller/1/door", 500, "CONTROLLER_CONVERTER_OPEN_DOOR_ERROR_BUSY"],
  ["/converter/2/controller/1/door", 500, "CONTROLLER_CONVERTER_OPEN_DOOR_ERROR_DISACTIVE"],
  ["/converter/9/controller", 404, "CONVETER_GET_ERROR_NOT_FOUND"],
  ["/converter/1/controller", 500, "CONTROLLER_CONVERTER_ADD_ERROR_INVALID_DATA"],
])("POST %s answers %i %s", async (path, status, messageCode) => {
  // Empties the array in place, as the served API holds the same one. The last check then sees
  // just the entry of this request.
  api.journal.length = 0;
  expect(await api.send("POST", path, { direction: 0 })).toMatchObject({ status, messageCode });
  expect(api.journal.map(({ messageKey }) => messageKey)).toEqual([messageCode]);
});

// All three are denied access, but only the data can tell of a fire. Without it the answer is the
// general error; with it the status is 423, and the key depends on whether an input caused the
// lock.
test.each([
  [undefined, 500, "CONTROLLER_CONVERTER_OPEN_DOOR_ERROR"],
  [{ fireLock: true }, 423, "FIRE_MODE_CONTROL_LOCKED"],
  [{ fireLock: true, isByInput: true }, 423, "FIRE_INPUT_CONTROL_LOCKED"],
])("a door that stays closed with %o is answered %i %s", async (data, status, messageCode) => {
  const denied = failure("ERROR_ACCESS_DENIED", "The door stays closed", data);
  // Replaces one call only. The real command would answer that the converter is busy, as the table
  // above shows, and never get as far as a denial.
  vi.spyOn(first.commands, "openDoor").mockResolvedValueOnce(denied);
  expect(await api.send("POST", "/converter/1/controller/1/door")).toMatchObject({ status, messageCode });
});
