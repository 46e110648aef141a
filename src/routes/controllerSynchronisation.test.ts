/*
 * Exercises the routes for sync status, sync history and waiting actions through the served API,
 * with a real device manager and the real models. The setup puts one converter into the pool with
 * two controllers: 1 stands in the system, 250 doesn't. The tests change the state of the door
 * object in memory and the log table in the database, then check what the pages are told. They
 * share both: the first test leaves the door in progress and a success in the log, so the second
 * empties the log before it counts.
 */
import { beforeAll, expect, test } from "vitest";
import { serveApi } from "../../test/support/api.ts";
import { idleConverter, listController } from "../../test/support/devices.ts";
import { insertSite } from "../../test/support/site.ts";
import { AccessGateWayClass } from "../core/accessGatewayClass.ts";
import type { Controller } from "../core/controllerClass.ts";
import { VantelDeviceMangager } from "../core/deviceManager.ts";
import { models } from "../models/index.ts";
import { failure } from "../utils/response.ts";

const DeviceManager = new VantelDeviceMangager({ models, accessGate: new AccessGateWayClass(models) });
let api: Awaited<ReturnType<typeof serveApi>>;
/**
 * Kept at hand so that the tests can set its process and fill its queue without going through a
 * request.
 */
let door: Controller;

beforeAll(async () => {
  api = await serveApi({ DeviceManager });
  await insertSite(models);
  const converter = idleConverter(models, { id: 1, inSystem: true });
  DeviceManager.converter.workList.set(1, converter);
  door = listController(converter, { id: 1, serial: "100" });
  // Listed on the same converter but outside the system, so the list of all statuses must leave it
  // out, while a request by its own id still finds it.
  listController(converter, { id: 250, serial: "200", inSystem: false });
  // Vitest runs a function returned from beforeAll as the teardown, so the server closes after the
  // last test.
  return api.close;
});

test("pages see how far a write of all cards has got, and when the last one succeeded", async () => {
  const idle = { syncIdentifiers: { status: "IDLE", error: null, map: [] } };
  // toMatchObject compares the length of arrays too, so a second entry for controller 250 would
  // fail here.
  expect(await api.send("GET", "/controller/all/sync/status")).toMatchObject({
    messageCode: "CONTROLLERS_SYNC_STATUS_OK",
    data: [{ id: 1, status: "DISACTIVE", process: idle, lastSync: null }],
  });
  expect(await api.send("GET", "/controller/all/sync/status/busy")).toMatchObject({ data: { busy: false } });

  // Carries an Error besides status and message. Only those two may reach the page, which the
  // exact comparison below proves.
  const refused = failure("ERROR_INVALID_HANDLE", "OVERHEAD_IDS_QTY", new Error("no room"));
  const stage = { name: "preparation", total: 1, progress: 1, status: "ERROR", startTime: 5, endTime: 6 };
  door.process.syncIdentifiers = {
    status: "IN_PROGRESS",
    error: null,
    map: [{ ...stage, error: refused }] as never,
  };
  const success = { controllerId: 1, action: "SUCCESS", mode: "MANUAL", user: "root", time: 777 } as const;
  // The only success in the log. It becomes lastSync, cut down to time, mode and user, without the
  // controller id and the action.
  await models.ControllerSyncLog.add(success);
  const error = { status: "ERROR_INVALID_HANDLE", message: "OVERHEAD_IDS_QTY" };
  const process = { syncIdentifiers: { status: "IN_PROGRESS", error: null, map: [{ ...stage, error }] } };
  const all = await api.send("GET", "/controller/all/sync/status");
  // toEqual and not toMatchObject, because a field too many, such as the data of the failure, has
  // to fail the test.
  expect(all.data).toEqual([
    { id: 1, status: "DISACTIVE", process, lastSync: { time: 777, mode: "MANUAL", user: "root" } },
  ]);
  const one = await api.send("GET", "/controller/1/sync/status");
  expect(one).toMatchObject({ messageCode: "CONTROLLER_SYNC_STATUS_OK", data: { id: 1, process } });
  // Remembers the length of the journal, since pages poll these routes and a successful poll must
  // add no entry to it.
  const unnoticed = api.journal.length;
  const busy = await Promise.all(
    ["all", 1, 250].map((id) => api.send("GET", `/controller/${id}/sync/status/busy`)),
  );
  // The door is in progress, so both "all" and 1 are busy. Controller 250 is found, which gives it
  // a plain false and no 404.
  expect(busy.map(({ data }) => data)).toEqual([{ busy: true }, { busy: true }, { busy: false }]);
  expect(api.journal).toHaveLength(unnoticed);
  // The id comes back as the text of the path, "77", not as a number.
  const unknown = { status: 404, messageCode: "CONTROLLER_ERROR_NOT_FOUND", data: { id: "77" } };
  expect(await api.send("GET", "/controller/77/sync/status")).toMatchObject(unknown);
});

test("the history comes newest first, for one controller or all", async () => {
  // Without this the success of the first test would make the total 4 instead of 3.
  await models.ControllerSyncLog.table.delete();
  for (const controllerId of [1, 2, 1])
    await models.ControllerSyncLog.add({ controllerId, action: "START", details: { identifiers: 3 } });
  const history = (path: string) => api.send("GET", `/controller/${path}`);
  const all = await history("all/sync/history?draw=4");
  const row = { controllerId: 1, action: "START", details: { identifiers: 3 } };
  expect(all).toMatchObject({ messageCode: "CONTROLLER_SYNC_HISTORY_GET_OK" });
  expect(all.data).toMatchObject({
    draw: "4",
    recordsTotal: 3,
    recordsFiltered: 3,
    data: [row, { ...row, controllerId: 2 }, row],
  });
  // Controller 1 has two entries. Skipping one leaves a single row, while the total still counts
  // both.
  expect((await history("1/sync/history?start=1&length=5")).data).toMatchObject({
    recordsTotal: 2,
    data: [row],
  });
  // The first path fails on the id in the route itself. The other two have a valid id, so their
  // refusal comes from reading the page. All three still carry an empty table.
  for (const path of ["x/sync/history", "1/sync/history?length=0", "1/sync/history?start=-1"])
    expect(await history(path)).toMatchObject({
      status: 500,
      messageCode: "CONTROLLER_SYNC_HISTORY_GET_ERROR_INVALID_DATA",
      data: { recordsTotal: 0, data: [] },
    });
  const wrong = { status: 500, messageCode: "EXPORT_DATA_ERROR" };
  // The export has one error key, whatever went wrong, so a wrong id isn't told apart from other
  // failures.
  expect(await history("x/sync/history/export")).toMatchObject(wrong);
});

test("what waits for a door is listed, and can be deleted", async () => {
  const queue = door.resources.identifiersActionsList;
  const { IdentifierClass } = await import("../core/identifierClass.ts");
  const card = { id: 1, number: "000000C2448A" };
  await queue.pushBatch([{ idClass: new IdentifierClass(card, { accessTypeSource: "ever" }) }]);
  // Ends right before the value of the column name, which each request appends for itself.
  const sorted = "draw=1&order[0][column]=0&order[0][dir]=desc&columns[0][name]";
  const list = (query: string) => api.send("GET", `/controller/1/actions?${query}`);
  const page = await list(`start=0&length=10&${sorted}=identifier`);
  expect(page.data).toMatchObject({
    recordsTotal: 1,
    data: [
      {
        id: expect.any(Number),
        accessType: '{"accessTypeSource":"ever"}',
        identifier: card,
        isRevocation: false,
      },
    ],
  });
  const refused = { status: 500, messageCode: "CONTROLLERS_ACTIONS_GET_ERROR_INVALID_DATA" };
  // Without a length the request is refused as invalid data. An empty column name, as in the next
  // request, ends as an unexpected error instead.
  expect(await list(`start=0&${sorted}=identifier`)).toMatchObject(refused);
  expect(await list(`start=0&length=10&${sorted}=`)).toMatchObject({ messageCode: "UNEXPTED_ERROR" });

  const id = queue.list()[0]?.id;
  // The card is lost. Without the change its door would open for whoever finds it.
  const lose = (active: number) => models.Identifier.table.update({ active }, { id: card.id });
  // With the identifier inactive, the same waiting entry turns into a revocation, though nothing
  // in the queue was touched.
  await lose(0);
  expect((await list(`start=0&length=10&${sorted}=identifier`)).data).toMatchObject({
    data: [{ isRevocation: true }],
  });
  // A revocation can't be deleted: the answer is an error and the entry is still queued.
  expect(await api.send("DELETE", `/controller/1/action/${id}`)).toMatchObject({
    messageCode: "CONTROLLER_ACTION_DELETE_ERROR_INVALID_DATA",
  });
  expect(queue.list()).toHaveLength(1);
  // Active again, the entry is no revocation any more, and the same id can be deleted below.
  await lose(1);
  const done = { status: 200, messageCode: "CONTROLLER_ACTION_DELETE_OK" };
  // Controller 2 isn't in the pool. The answer is OK all the same, but the entry waiting for door
  // 1 must survive it.
  expect(await api.send("DELETE", `/controller/2/action/${id}`)).toMatchObject(done);
  expect(queue.list()).toHaveLength(1);
  expect(await api.send("DELETE", `/controller/1/action/${id}`)).toMatchObject(done);
  expect(queue.list()).toEqual([]);
  expect((await list(`start=0&length=10&${sorted}=identifier`)).data).toMatchObject({ recordsTotal: 0 });
});
