/*
 * Checks the table of controllers as the pages load it: which entry stands for a device that is in
 * two lists, and how filtering, searching, sorting and paging treat the rows. The setup fills two
 * converters so that serials 100, 200 and 300 occur in both, and most tests expect rows that
 * follow from that one arrangement. A later test adds a third converter, so those that count the
 * whole pool have to run before it. The last test reads the stored site and not the pool.
 */
import { beforeAll, expect, test } from "vitest";
import { serveApi } from "../../test/support/api.ts";
import { controllerOf, idleConverter, listController } from "../../test/support/devices.ts";
import { insertSite } from "../../test/support/site.ts";
import { AccessGateWayClass } from "../core/accessGatewayClass.ts";
import { type ControllerConnSt, parseControllerInfo, pushBasicInfo } from "../core/controllerClass.ts";
import type { ConvertorClass } from "../core/converterClass.ts";
import { VantelDeviceMangager } from "../core/deviceManager.ts";
import { models } from "../models/index.ts";
import { unwrap } from "../utils/response.ts";

const DeviceManager = new VantelDeviceMangager({ models, accessGate: new AccessGateWayClass(models) });
const { workList } = DeviceManager.converter;
let api: Awaited<ReturnType<typeof serveApi>>;

beforeAll(async () => {
  api = await serveApi({ DeviceManager });
  await insertSite(models);
  // The converters have to be in the pool before the calls of list, which look them up by id.
  for (const [id, name] of [
    [1, "Склад"],
    [2, "Office"],
  ] as const)
    workList.set(id, idleConverter(models, { id, name, inSystem: true }));
  // Serial 100 is here as offline controller 11, and on the other converter as 260, which is
  // online. The row of 260 wins and takes the place of 11, so it comes first in the table.
  list(1, 11, "100", "OFFLINE");
  list(1, 12, null, "OFFLINE");
  // In the system but silent, so 261, found on the other bus under the same serial, wins over it.
  list(1, 13, "200", "OFFLINE");
  list(1, 14, "300", "DISACTIVE");
  // Found controllers have a number as their serial and stored ones a text. The two must still
  // count as one device.
  list(2, 260, 100, "ONLINE", false);
  list(2, 261, 200, "NOT_IN_SYSTEM", false);
  // Both entries for serial 300 are in the system and neither is online. They rank the same, so 14
  // from the first converter stays.
  list(2, 22, "300", "OFFLINE");
  // Like 12 it has no serial, and the two must not merge into one row on that account.
  list(2, 23, null, "OFFLINE");
  // It was found on this bus, and has gone since.
  list(1, 262, 200, "NOT_IN_SYSTEM", false, null);
  return api.close;
});

function list(
  converter: number,
  id: number,
  serial: string | number | null,
  status: ControllerConnSt,
  inSystem = true,
  idOnBus: number | null = 2,
) {
  // The cast drops undefined from the lookup, so the converter has to exist already.
  const holder = workList.get(converter) as ConvertorClass;
  listController(holder, { id, serial, inSystem, idOnBus, name: `Door ${id}` }).status = status;
}

/**
 * Reads the raw body, because this route answers with the table itself: draw, the counts and the
 * rows stand at the top level. The rows are cut down to their ids, in the order received.
 */
async function table(query = "start=0&length=10", path = "/controllers") {
  const { status, body } = await api.root.get(`${path}?draw=5&${query}`);
  const { data, ...counts } = body as { data: { id: number }[] };
  return { status, ...counts, ids: data.map(({ id }) => id) };
}

test("a device in two lists is one row: the one that answers, else the one that was found", async () => {
  // Nine controllers are listed, five rows remain: 260 for serial 100, 261 for 200, 14 for 300,
  // and 12 and 23 without a serial. Had 262 counted, it would hold the place of 261, which has the
  // same rank but comes later.
  const all = { status: 200, draw: "5", recordsTotal: 5, recordsFiltered: 5, ids: [260, 12, 261, 14, 23] };
  expect(await table()).toEqual(all);
  // A start beyond the last row leaves the counts as they are, and so does a query without a start
  // and a length.
  expect(await table("start=5&length=10")).toEqual({ ...all, ids: [] });
  expect(await table("")).toEqual({ ...all, ids: [] });
});

// Within converter 1 nothing competes with 11 and 13, so they appear themselves. An unknown id
// gives an empty table, while "abc" and 0 are no ids at all and list the whole pool.
test.each([
  ["/converter/1/controllers", [11, 12, 13, 14]],
  ["/converter/999/controllers", []],
  ["/converter/abc/controllers", [260, 12, 261, 14, 23]],
  ["/converter/0/controllers", [260, 12, 261, 14, 23]],
])("%s lists %j", async (path, ids) => {
  expect(await table(undefined, path)).toMatchObject({ recordsTotal: ids.length, ids });
});

// The search ignores case and also looks at the name of the converter: "склад" finds 12 and 14
// through it. "true" finds nothing, as inSystem isn't among the searched fields.
test.each([
  ["online", [260]],
  ["склад", [12, 14]],
  ["door 2", [260, 261, 23]],
  ["true", []],
])("a search for [%s] finds %j", async (text, ids) => {
  const found = await table(`start=0&length=10&search[value]=${encodeURIComponent(text)}`);
  expect(found).toMatchObject({ recordsTotal: 5, recordsFiltered: ids.length, ids });
});

test("a controller in x2 mode takes twice as many cards, and of one that was never read nobody knows", async () => {
  const door = controllerOf(workList.get(1) as ConvertorClass, 100);
  // The smallest memory, without the bit for cells of full length.
  const passport = Buffer.alloc(17).fill(0x03, 9, 10);
  // Only this controller gets a passport. The next row, 12, has none, so its memory size must be
  // null and not 0.
  pushBasicInfo(door, unwrap(parseControllerInfo(passport)));
  const { body } = await api.root.get("/converter/1/controllers?draw=1&start=0&length=2");
  // 976 is twice 488, the doubling that the name of this test speaks of.
  expect(body).toMatchObject({ data: [{ cardsMemorySize: 976 }, { cardsMemorySize: null }] });
});

test("it sorts by the columns of the page alone", async () => {
  const sorted = (name: string, dir = "asc") =>
    table(`start=0&length=10&order[0][column]=0&order[0][dir]=${dir}&columns[0][name]=${name}`);
  // Rows without a serial come last. The numbers 100 and 200 and the text "300" sort together.
  expect(await sorted("serial")).toMatchObject({ ids: [260, 261, 14, 12, 23] });
  expect(await sorted("controllerName", "desc")).toMatchObject({ ids: [261, 260, 23, 14, 12] });
  // A name that isn't a sortable column ends as an error, but keeps the shape of a table and the
  // draw of the request.
  expect(await sorted("door")).toEqual({
    status: 500,
    draw: "5",
    recordsTotal: 0,
    recordsFiltered: 0,
    ids: [],
  });
  expect(api.journal.at(-1)).toMatchObject({ messageKey: "UNEXPTED_ERROR", user: "root" });
});

test("among those of one name a controller keeps its place when it comes into the system, and while it is silent", async () => {
  const yard = idleConverter(models, { id: 3, name: "Yard", inSystem: true });
  workList.set(3, yard);
  for (const idOnBus of [2, 3, 4])
    listController(yard, { id: 270 + idOnBus, serial: idOnBus, inSystem: false, idOnBus });
  // Plays the step into the system: 272 leaves the list, and the same serial returns as 31 on the
  // same bus address, 2.
  yard.controllersManager.listMap.delete(272);
  const added = listController(yard, { id: 31, serial: 2, idOnBus: 2 });
  const byName = "start=0&length=10&order[0][column]=0&order[0][dir]=asc&columns[0][name]=controllerName";
  const ids = [31, 273, 274];
  expect(await table(byName, "/converter/3/controllers")).toMatchObject({ ids });
  // Off the bus the controller must still sort by the address it had last, ahead of 3 and 4.
  added.leaveBus();
  expect(await table(byName, "/converter/3/controllers")).toMatchObject({ ids });
});

// These come from the stored site, so the serials that exist only in the pool don't show. Zone 2
// yields an empty list with status 200, not a 404.
test.each([
  ["all", ["100"]],
  ["3,1", ["100"]],
  ["2", []],
])("the short list of the zones %s", async (zones, serials) => {
  const { status, body } = await api.root.get(`/controllers/shortList/${zones}`);
  expect({ status, body }).toMatchObject({
    status: 200,
    body: { messageCode: "CONTROLLERS_GET_OK", data: serials.map((serial) => ({ serial })) },
  });
});
