/*
 * Checks that a fire still opens the four doors in time, and that the switch answers, while
 * another process floods the server with requests. Each test begins a flood, closes the input of
 * one door and measures how long the doors take. The site, the server and the login are set up
 * beforehand, and the flood is stopped after each test so that it doesn't reach into the next.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterEach, expect, test, vi } from "vitest";
import { type Site, startSite } from "../simulator/index.ts";
import { emptyDatabase } from "./support/database.ts";
import { storeDevices } from "./support/devices.ts";
import { type Browser, TestServer } from "./support/server.ts";
import { setUp } from "./support/setUp.ts";

/* One computer keeps the server busy. */

const DOOR = 2;
/**
 * Applies to the doors after the input closes, and to single answers.
 */
const LIMIT_MS = 2000;

let site: Site;
let server: TestServer;
let root: Browser;
let flood: ChildProcess;

setUp(async () => {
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
  // The server ends first, as it uses the site and the database.
  return async () => {
    await server.remove();
    await site.stop();
    await drop();
  };
});

afterEach(async () => {
  // A flood that has ended by itself has an exit code and would send no further exit event.
  // Otherwise this waits until the process is really gone.
  if (flood.exitCode === null && flood.kill()) await once(flood, "exit");
});

/** From another address. */
async function beginFlood(load: object): Promise<void> {
  const program = join(import.meta.dirname, "support/flood.mjs");
  const options = { port: Number(new URL(server.url).port), seconds: 30, ...load };
  // A process of its own, so that the load doesn't hold up the event loop that runs the simulated
  // doors and the timers of this test.
  flood = spawn(process.execPath, [program, JSON.stringify(options)]);
  // Gives the flood time to build up before anything is measured.
  await delay(3000);
}

/**
 * Returns a check for waitFor. A door counts as open in evacuation or with its lock released.
 */
const areOpen = (state: boolean) => () =>
  expect(site.controllers.map(({ status }) => status.evacuation || status.lockReleased)).toEqual(
    Array(4).fill(state),
  );

async function fireOpensAllDoors(timeout = LIMIT_MS): Promise<void> {
  site.controller(DOOR).fire(true);
  await vi.waitFor(areOpen(true), { timeout, interval: 20 });
  // Opens the input again, so that it doesn't hold the door open once the fire is ended.
  site.controller(DOOR).fire(false);
}

/** The status of an answer that comes in time. */
async function answers(limit: number, ...request: Parameters<Browser["send"]>): Promise<number> {
  // The answer is awaited in full and its time compared afterwards, so a late one fails even with
  // the right status.
  const start = performance.now();
  const { status } = await root.send(...request);
  expect(performance.now() - start).toBeLessThan(limit);
  return status;
}

test.each([
  ["2000 connections that ask for the version", { connections: 2000, path: "/version" }],
  ["500 connections that ask for texts", { connections: 500, path: "/langs/ru" }],
  ["10 connections that don't wait for their answers", { connections: 10, path: "/version", atOnce: 10_000 }],
])("with %s a fire opens all doors, and the switch answers", async (_, load) => {
  await beginFlood(load);
  await fireOpensAllDoors();
  // FIRE comes first and NORMAL last, so that the doors can lock again below.
  for (const mode of ["FIRE", "NORMAL"]) expect(await answers(LIMIT_MS, "POST", "/mode", { mode })).toBe(200);
  expect(await answers(LIMIT_MS, "GET", "/controllers?draw=1&start=0&length=100")).toBe(200);
  await vi.waitFor(areOpen(false), { timeout: 10_000 });
});

test("with large bodies of one login, on 20 connections, a fire opens all doors", async () => {
  // The flood uses the same cookie as the test, so its bodies come from someone who is logged in.
  // The doors get 3 seconds here instead of 2.
  await beginFlood({ connections: 20, path: "/mode", megabytes: 15, cookie: root.cookie });
  await fireOpensAllDoors(3000);
});
