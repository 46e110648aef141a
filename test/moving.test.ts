/*
 * Loads a whole JSON dump through /import into a running server whose simulated doors stay
 * connected, and checks that pages, badges and fire go on working meanwhile and that a load which
 * fails leaves the old tables. The setup fills an SQLite file before the server opens it, then
 * keeps a dump and the list of indexes for later comparison. Most tests start the load without
 * awaiting it, wait until the database is locked, and then disturb it.
 */
import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { promisify } from "node:util";
import { expect, test, vi } from "vitest";
import { fill } from "../bench/support/fill.ts";
import { type Site, startSite } from "../simulator/index.ts";
import { openModels } from "../src/models/database/open.ts";
import { sqlite3 } from "../src/utils/sqlite3.ts";
import { emptyDatabase } from "./support/database.ts";
import { storeDevices } from "./support/devices.ts";
import { type Browser, TestServer } from "./support/server.ts";
import { setUp } from "./support/setUp.ts";

/* A whole database is loaded into a server that drives doors. */

const DOOR = 2;

/** A load takes seconds with so many. */
const PASSAGES = 30_000;

let site: Site;
let server: TestServer;
let storage: string;
let root: Browser;
let dump: Buffer;
let madeIndexes: unknown;

setUp(async () => {
  site = await startSite();
  const { engine, drop } = await emptyDatabase("sqlite");
  if (engine.dialect !== "sqlite") throw new Error("This needs SQLite.");
  storage = engine.storage;
  await storeDevices(engine, site);
  const models = await openModels(engine);
  await fill(models.AccessGateWayEvent, PASSAGES, {
    number: "n",
    direction: 0,
    type: 2,
    time: "n",
    cntrlId: 1,
  });
  // This connection is closed before the server opens the same file, so the filling leaves no
  // second user of the database behind.
  await models.connection.close();
  server = await TestServer.start({ engine });
  root = await server.asRoot();
  // The dump is taken once exactly four controllers are listed and each is ONLINE; a missing or an
  // additional row fails the comparison too.
  await soon(async () => expect(await statuses()).toEqual(Array(4).fill("ONLINE")));
  dump = await download();
  madeIndexes = await indexes();
  return async () => {
    await server.remove();
    await site.stop();
    await drop();
  };
});

/** Of passages, the newest first. */
const journal =
  "/controllers/event?draw=1&start=0&length=10&order[0][column]=0&order[0][dir]=desc&columns[0][name]=time";

const soon = (check: () => Promise<void>) => vi.waitFor(check, { timeout: 30_000, interval: 100 });

async function download(): Promise<Buffer> {
  return (await root.get("/export")).body as Buffer;
}

/** Without what the doors go on writing. */
async function tables(): Promise<object> {
  // The named tables are left out of `rest`, and of the passages those with a time up to 30,000
  // come back, as the filled ones have; a passage stamped with today's clock lies far above that.
  const { Controller, ControllerEvent, Converter, AccessGateWayEvent, WaitingAccessEvent, ...rest } =
    JSON.parse(String(await download()));
  return { ...rest, passages: AccessGateWayEvent.filter(({ time }: { time: number }) => time <= PASSAGES) };
}

async function statuses(): Promise<string[]> {
  const { body } = await root.get("/controllers?draw=1&start=0&length=100");
  return (body as { data: { status: string }[] }).data.map(({ status }) => status);
}

function load(content = dump) {
  const form = new FormData();
  form.append("0", new Blob([content]), "dump.json");
  return root.send("POST", "/import", form);
}

/** Answers once nobody else can write for a while. */
async function loadIsUnderWay(): Promise<void> {
  // With no busy timeout, BEGIN IMMEDIATE fails at once when somebody else holds the write lock.
  // If it succeeds, ROLLBACK gives the lock straight back.
  const other = new sqlite3.Database(storage);
  other.configure("busyTimeout", 0);
  const isLocked = () =>
    new Promise<boolean>((resolve) =>
      other.exec("BEGIN IMMEDIATE; ROLLBACK", (error) => resolve(error !== null)),
    );
  // Ten locked answers in a row are needed, 30 ms apart, and a single free one sets the count back
  // to 0. So a short write by a door, locked twice and then free, isn't taken for the load.
  for (let times = 0; times < 10; times = (await isLocked()) ? times + 1 : 0) await delay(30);
  await promisify(other.close.bind(other))();
}

/** As the file has them, whoever uses it. */
async function indexes(): Promise<unknown> {
  const file = new sqlite3.Database(storage);
  const rows = await promisify(file.all.bind(file) as (sql: string, done: () => void) => void)(
    "SELECT sql FROM sqlite_schema WHERE type = 'index' ORDER BY name",
  );
  await promisify(file.close.bind(file))();
  return rows;
}

test("pages answer meanwhile, and a card that is badged is recorded afterwards, at its own door", async () => {
  const loading = load();
  await loadIsUnderWay();
  site.controller(DOOR).badge("C2448A", "in");
  const start = performance.now();
  expect((await root.get(journal)).status).toBe(200);
  expect(performance.now() - start).toBeLessThan(2000);
  expect(await loading).toMatchObject({ status: 200, body: { messageCode: "IMPORT_DATA_OK" } });
  expect(await indexes()).toEqual(madeIndexes);
  await soon(async () => {
    const { body } = await root.get(journal);
    const [first, second] = (body as { data: { data: { number: number; controller: object }[] } }).data.data;
    expect(first).toMatchObject({ number: 0xc2448a, controller: { serial: "4682" } });
    // The second newest passage has another card, so the badge was recorded once and not twice.
    expect(second).not.toMatchObject({ number: 0xc2448a });
  });
});

test("a door outside all zones loses its cards: nobody could take them away any more", async () => {
  site.controller(DOOR).put("C2448A");
  await load();
  await soon(async () => expect(site.controller(DOOR).cards()).toEqual([]));
});

test("a fire opens all doors at once, and the old tables stay", async () => {
  const before = await tables();
  const loading = load();
  await loadIsUnderWay();
  // A door counts as open in either way, by evacuation or by a released lock.
  const open = () => site.controllers.map(({ status }) => status.evacuation || status.lockReleased);
  site.controller(DOOR).fire(true);
  await soon(async () => expect(open()).toEqual(Array(4).fill(true)));
  expect(await loading).toMatchObject({ status: 423, body: { messageCode: "FIRE_MODE_CONTROL_LOCKED" } });
  expect(open()).toEqual(Array(4).fill(true));
  // The fire ends and the mode goes back to NORMAL before the tables are compared, so the doors
  // aren't left open.
  site.controller(DOOR).fire(false);
  expect(await root.send("POST", "/mode", { mode: "NORMAL" })).toMatchObject({ status: 200 });
  expect(await tables()).toEqual(before);
});

test("a server that is killed on the way comes up with the old tables", async () => {
  const before = await tables();
  const uploads = join(server.dataDir, "import");
  // The kill breaks this request off. The catch is attached at once, so the rejection is handled
  // whenever it comes.
  const loading = load().catch(() => "killed");
  await loadIsUnderWay();
  expect(readdirSync(uploads)).toHaveLength(1);
  await server.stop("SIGKILL");
  expect(await loading).toBe("killed");
  // Read while no server runs, so this is what the kill left in the file, before a start could
  // change anything.
  expect(await indexes()).toEqual(madeIndexes);
  await server.start();
  root = await server.asRoot();
  expect(await tables()).toEqual(before);
  expect(existsSync(uploads)).toBe(false);
});
