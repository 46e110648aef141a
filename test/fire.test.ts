import { describe, expect, test, vi } from "vitest";
import { startSite } from "../simulator/index.ts";
import type { Engine } from "../src/models/database/connection.ts";
import { sqlite3 } from "../src/utils/sqlite3.ts";
import { emptyDatabase } from "./support/database.ts";
import { DatabaseLine } from "./support/databaseLine.ts";
import { storeDevices } from "./support/devices.ts";
import { type Browser, TestServer } from "./support/server.ts";

const DOOR = 2;

/** A database that leaves the server alone, and comes back when the returned function is called. */
interface Outage {
  engine: Engine;
  begin(): Promise<() => void>;
  drop(): Promise<void>;
}

async function postgresThatIs(state: "away" | "hanging"): Promise<Outage> {
  const { engine, drop } = await emptyDatabase("postgres");
  if (engine.dialect !== "postgres") throw new Error("This needs PostgreSQL.");
  const line = await DatabaseLine.to(engine.port);
  return {
    engine: { ...engine, port: line.port },
    async begin() {
      line.set(state);
      return () => line.set("open");
    },
    async drop() {
      line.close();
      await drop();
    },
  };
}

async function busySqlite(): Promise<Outage> {
  const { engine, drop } = await emptyDatabase("sqlite");
  if (engine.dialect !== "sqlite") throw new Error("This needs SQLite.");
  return {
    engine,
    async begin() {
      const writer = new sqlite3.Database(engine.storage);
      await new Promise<void>((resolve, reject) =>
        writer.exec("PRAGMA busy_timeout = 10000; BEGIN IMMEDIATE", (error) =>
          error ? reject(error) : resolve(),
        ),
      );
      return () => writer.exec("COMMIT", () => writer.close());
    },
    drop,
  };
}

test("a server that restarts in a fire ends the evacuation that it has begun", async ({ onTestFinished }) => {
  const site = await startSite();
  const { engine, drop } = await emptyDatabase("sqlite");
  const ids = await storeDevices(engine, site);
  const server = await TestServer.start({ engine });
  onTestFinished(async () => {
    await server.remove();
    await site.stop();
    await drop();
  });
  const evacuated = (state: boolean) =>
    within(10_000, () => {
      for (const address of [2, 3, 5]) expect(site.controller(address).status.evacuation).toBe(state);
    });
  const start = async () => {
    const root = await server.asRoot();
    await within(20_000, async () => expect(await statuses(root)).toEqual(Array(4).fill("ONLINE")));
    return root;
  };
  const first = await start();
  await first.send("POST", "/mode", { mode: "FIRE" });
  await evacuated(true);
  await within(10_000, async () => {
    const { body } = await first.get(`/controller/${ids.get(5)}/events?draw=1&start=0&length=10`);
    expect(body).toMatchObject({ data: { recordsTotal: 1 } });
  });

  await server.stop();
  await server.start();
  const second = await start();
  expect((await second.get("/mode")).body).toMatchObject({ data: { mode: "NORMAL" } });
  await evacuated(true);
  expect(await second.send("POST", "/mode", { mode: "NORMAL" })).toMatchObject({ status: 200 });
  await evacuated(false);
});

describe.concurrent("a fire reaches every door", () => {
  test.for([
    ["without PostgreSQL", () => postgresThatIs("away")],
    ["while PostgreSQL hangs", () => postgresThatIs("hanging")],
    ["during a long write transaction on SQLite", busySqlite],
  ] as const)("%s, and is recorded once afterwards", async ([, prepare], { onTestFinished }) => {
    const site = await startSite();
    const { engine, begin, drop } = await prepare();
    const ids = await storeDevices(engine, site);
    const server = await TestServer.start({ engine });
    onTestFinished(async () => {
      await server.remove();
      await site.stop();
      await drop();
    });
    const root = await server.asRoot();
    await within(20_000, async () => expect(await statuses(root)).toEqual(Array(4).fill("ONLINE")));

    const open = () => site.controllers.map(({ status }) => status.evacuation || status.lockReleased);
    const allAre = (state: boolean) => within(10_000, () => expect(open()).toEqual(Array(4).fill(state)));
    const mode = async () => (await root.get("/mode")).body;
    const end = await begin();
    site.controller(DOOR).fire(true);
    await allAre(true);
    expect(await mode()).toMatchObject({ data: { mode: "FIRE" } });
    site.controller(DOOR).fire(false);
    expect(await root.send("POST", "/mode", { mode: "NORMAL" })).toMatchObject({ status: 200 });
    await allAre(false);
    expect(await root.send("POST", "/mode", { mode: "FIRE" })).toMatchObject({ status: 200 });
    await allAre(true);
    expect(await root.send("POST", "/mode", { mode: "NORMAL" })).toMatchObject({ status: 200 });
    await allAre(false);

    end();
    const written = site.controller(DOOR).events().length;
    const journal = `/controller/${ids.get(DOOR)}/events?draw=1&start=0&length=100`;
    const recorded = async () => ((await root.get(journal)).body as { data: { data: object[] } }).data.data;
    await within(20_000, async () => expect(await recorded()).toHaveLength(written));
    expect(await mode()).toMatchObject({ data: { mode: "NORMAL" } });
  });
});

function within(timeout: number, check: () => unknown): Promise<unknown> {
  return vi.waitFor(check, { timeout, interval: 100 });
}

async function statuses(browser: Browser): Promise<string[]> {
  const { body } = await browser.get("/controllers?draw=1&start=0&length=100");
  return (body as { data: { status: string }[] }).data.map(({ status }) => status);
}
