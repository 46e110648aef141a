/*
 * Sends requests to a served API and checks the access map, the access history, the deletion of
 * records from the future and the snapshots of photo verification. The API, the gateway and the
 * models are shared by all tests. The first test writes straight into the gateway's userMap, which
 * is what the map is read from, while the others work on stored records. Order matters: the second
 * test counts exactly three records, so it has to run before the third one adds twenty.
 */
import { beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { serveApi } from "../../test/support/api.ts";
import { dataOf } from "../../test/support/results.ts";
import { useSettings } from "../../test/support/settings.ts";
import { insertSite } from "../../test/support/site.ts";
import { AccessGateWayClass } from "../core/accessGatewayClass.ts";
import { FotoVerificationClass } from "../core/foroverificaionClass.ts";
import type { Core } from "../core/registry.ts";
import { EventType } from "../core/vantel_event_info.ts";
import { models } from "../models/index.ts";
import type { AccessMapEntry } from "./accessGateway.ts";

const hour = 3_600_000;
const gateway = new AccessGateWayClass(models);
const core: Core = { AccessGateWay: gateway };
let api: Awaited<ReturnType<typeof serveApi>>;

beforeAll(async () => {
  api = await serveApi(core);
  await insertSite(models);
  // The API was given this same object, so a service that is put into it afterwards is still found
  // by the requests.
  core.FotoVerification = new FotoVerificationClass(models, gateway, async () => undefined);
  // Vitest runs a function that beforeAll returns once the tests are over.
  return api.close;
});

/** The one passage of the site. */
async function passage() {
  const stored = await models.AccessGateWayEvent.table.findById(1);
  if (!stored) throw new Error("The site has no passage");
  return stored;
}

/** The site's wall clock, written as if it were UTC. */
const doorTime = () => Date.now() - new Date().getTimezoneOffset() * 60_000;

// Only Date is faked, so the timers that a request may need keep running. Months count from 0,
// which makes this 1 November 2026, 06:05 UTC.
test("the map shows where everybody is, as long as that isn't too old", async () => {
  // Summer time has just ended.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.UTC(2026, 10, 1, 6, 5) });
  onTestFinished(() => void vi.useRealTimers());
  const stored = await passage();
  const type = EventType.EVENT_KEY_FOUND_DOOR_UNLOCKED;
  const remember = (employeeId: number, entityId: number | null, more: object = {}) =>
    gateway.userMap.set(employeeId, { ...stored, type, employeeId, entityId, time: doorTime(), ...more });
  // Two hours old, which is too old once the limit is set to one hour below.
  remember(1, 1, { time: doorTime() - 2 * hour });
  remember(2, 2, { direction: 1, exitZone: true });
  // Without a zone the name and the colour are empty texts. With an unknown zone, as 777 in the
  // next line, they are undefined and JSON leaves them out.
  remember(3, null);
  remember(4, 777);
  const map = async (query = "") =>
    (await api.send<AccessMapEntry[]>("GET", `/accessGateway/map${query}`)).data;
  // The access rules haven't been made yet.
  expect((await map())[0]).not.toHaveProperty("entityName");

  const zones = dataOf(await models.Entity.readObjects());
  const entitiesMap = new Map(zones.map((zone) => [zone.id, zone]));
  Object.assign(core, { WorkersMangement: { entitiesMap } });
  // The second round would fail if answering the first had changed the stored entries, for example
  // by putting a name where the code of a direction was.
  for (const _ of [1, 2])
    expect(await map()).toMatchObject([
      { entityName: "Office", direction: "INSIDE", type: "EVENT_KEY_FOUND_DOOR_UNLOCKED" },
      { entityName: "Yard", entityColor: null, direction: "OUTSIDE", exitZone: true },
      { entityName: "", entityColor: "" },
      { entityId: 777 },
    ]);
  expect((await map())[3]).not.toHaveProperty("entityName");
  useSettings({ max_last_event_age: hour });
  expect((await map()).map(({ employeeId }) => employeeId)).toEqual([2, 3, 4]);
  // Zero switches the limit off, so the entry that is two hours old is back.
  useSettings({ max_last_event_age: 0 });
  expect(await map()).toHaveLength(4);
  // The answer follows the order of the query, and 888, who has no access, drops out.
  expect((await map("?employees=3,888,2")).map(({ employeeId }) => employeeId)).toEqual([3, 2]);
});

test("records from the future are deleted, those of another time zone aren't", async () => {
  // The id is taken off, so that the copies are stored as new records.
  const { id, ...record } = await passage();
  // The limit lies 24 hours ahead: the record at 23 hours stays and the one at 25 hours goes,
  // which takes the history from three records to two.
  for (const hours of [23, 25])
    await models.AccessGateWayEvent.push({ ...record, time: Date.now() + hours * hour });
  const history = () => api.send<unknown[]>("GET", "/accessGateway/history?limit=500");
  expect((await history()).data).toHaveLength(3);
  // The limit "1x" is read as 1, and offset 2 passes over the two newer records, which leaves the
  // site's own passage.
  expect(await api.send("GET", "/accessGateway/history?limit=1x&offset=2")).toMatchObject({ data: [{ id }] });
  expect(await api.send("GET", "/accessGateway/wrong/time/events")).toMatchObject({
    status: 200,
    messageCode: "WRONG_TIME_EVENTS_DELETED_OK",
    data: {},
  });
  expect((await history()).data).toHaveLength(2);
});

test("a screen of photo verification gets its first snapshots, ten unless it asks for more", async () => {
  const { id, ...record } = await passage();
  // With these there are more than 15 records, so both 10 and 15 are cut by the limit and not by a
  // lack of records.
  await models.AccessGateWayEvent.table.insertAll(Array(20).fill(record));
  const ask = (body: object) => api.send<unknown[]>("POST", "/fotoverification/event", body);
  expect((await ask({ direction: null, limit: "" })).data).toHaveLength(10);
  expect((await ask({ employees: ["1"], limit: 15 })).data).toHaveLength(15);
  // The employees have to come as a list; a bare text is refused.
  expect(await ask({ employees: "1" })).toMatchObject({ status: 500, messageCode: "FV_GET_ERROR", data: {} });
  expect(await api.send("GET", "/fotoverification/connection")).toMatchObject({
    messageCode: "FV_GET_OK",
    data: { port: null, reconnectTimeMs: 2 },
  });
});
