import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { type Site, startSite } from "../simulator/index.ts";
import { emptyDatabase } from "./support/database.ts";
import { storeDevices } from "./support/devices.ts";
import { type Browser, TestServer } from "./support/server.ts";

/* One computer without a login keeps the server busy. */

const DOOR = 2;
const LIMIT_MS = 2000;

let site: Site;
let server: TestServer;
let root: Browser;
let flood: ChildProcess;

beforeAll(async () => {
  site = await startSite();
  const { engine, drop } = await emptyDatabase("sqlite");
  await storeDevices(engine, site);
  server = await TestServer.start({ engine });
  root = await server.asRoot();
  const areOnline = async () => {
    const { body } = await root.get("/controllers?draw=1&start=0&length=100");
    const statuses = (body as { data: { status: string }[] }).data.map(({ status }) => status);
    expect(statuses).toEqual(Array(4).fill("ONLINE"));
  };
  await vi.waitFor(areOnline, { timeout: 20_000, interval: 100 });
  return async () => {
    await server.remove();
    await site.stop();
    await drop();
  };
});

afterEach(async () => {
  if (flood.exitCode === null && flood.kill()) await once(flood, "exit");
});

test.each([
  [2000, "/version"],
  [500, "/langs/ru"],
])(
  "with %i connections that ask for %s a fire opens all doors, and the switch answers",
  async (count, path) => {
    const program = join(import.meta.dirname, "support/flood.mjs");
    flood = spawn(process.execPath, [program, new URL(server.url).port, `${count}`, path, "30"]);
    await delay(3000);
    const areOpen = (state: boolean) => () =>
      expect(site.controllers.map(({ status }) => status.evacuation || status.lockReleased)).toEqual(
        Array(4).fill(state),
      );
    site.controller(DOOR).fire(true);
    await vi.waitFor(areOpen(true), { timeout: LIMIT_MS, interval: 20 });
    site.controller(DOOR).fire(false);
    for (const mode of ["FIRE", "NORMAL"]) {
      const start = performance.now();
      expect(await root.send("POST", "/mode", { mode })).toMatchObject({ status: 200 });
      expect(performance.now() - start).toBeLessThan(LIMIT_MS);
    }
    await vi.waitFor(areOpen(false), { timeout: 10_000 });
  },
);
