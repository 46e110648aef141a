import { beforeAll, expect, test, vi } from "vitest";
import { mixedControllers, type Site, startSite } from "../simulator/index.ts";
import { emptyDatabase } from "./support/database.ts";
import { storeDevices } from "./support/devices.ts";
import { type Browser, TestServer } from "./support/server.ts";

/* After a power cut the router gives out its addresses in another order. */

interface Door {
  id: number;
  serial: string;
  status: string;
  converter: { id: number };
}

/** Each converter has its own number of doors. */
const BUSES = [2, 3, 4, 5, 6, 7];

let sites: Site[];
let ports: number[];
let server: TestServer;
let root: Browser;

beforeAll(async () => {
  sites = await Promise.all(BUSES.map((_, bus) => converter(bus)));
  ports = sites.map(({ port }) => port);
  const { engine, drop } = await emptyDatabase("sqlite");
  for (const site of sites) await storeDevices(engine, site);
  server = await TestServer.start({ engine, env: { DEF_SERCH_INTEREVAL: "5000" } });
  root = await server.asRoot();
  await allWork();
  return async () => {
    await server.remove();
    await stopAll();
    await drop();
  };
});

function converter(bus: number, port = 0, serial = 400 + bus): Promise<Site> {
  return startSite({ serial, port, controllers: mixedControllers(BUSES[bus] ?? 0, 400 + bus) });
}

async function stopAll(): Promise<void> {
  await Promise.all(sites.map((site) => site.stop()));
  expect(sites.flatMap(({ complaints }) => complaints)).toEqual([]);
}

/** All converters lose their power, and each comes back at the former address of another one. Some are new. */
async function exchange(
  order: readonly number[],
  serials: Readonly<Record<number, number>> = {},
): Promise<void> {
  await stopAll();
  sites = await Promise.all(order.map((place, bus) => converter(bus, ports[place], serials[bus])));
}

const soon = (check: () => void | Promise<void>, timeout: number) =>
  vi.waitFor(check, { timeout, interval: 100 });

const simulated = () => sites.flatMap(({ controllers }) => controllers);

/** Each door opens, and no other one in its place. */
async function allWork(): Promise<void> {
  let doors: Door[] = [];
  await soon(async () => {
    doors = ((await root.get("/controllers?draw=1&start=0&length=100")).body as { data: Door[] }).data;
    expect(doors.map(({ status }) => status)).toEqual(simulated().map(() => "ONLINE"));
  }, 60_000);
  const openings = () => simulated().map((door) => door.events().length);
  for (const { id, serial, converter } of doors) {
    const before = openings();
    const path = `/converter/${converter.id}/controller/${id}/door`;
    expect(await root.send("POST", path, { direction: "0" })).toMatchObject({ status: 200 });
    const opened = simulated().findIndex((door) => door.serial === Number(serial));
    expect(openings()).toEqual(before.with(opened, (before[opened] ?? 0) + 1));
  }
}

test("converters that come back with exchanged addresses keep their doors", async () => {
  await exchange([1, 2, 3, 4, 5, 0]);
  await allWork();
}, 90_000);

test("so they do when the server is off meanwhile", async () => {
  await server.stop("SIGKILL");
  await exchange([3, 0, 5, 1, 2, 4]);
  await server.start();
  root = await server.asRoot();
  await allWork();
}, 90_000);

test("a fire opens every door before each converter is back in its place", async () => {
  await exchange([5, 4, 3, 2, 1, 0]);
  await root.send("POST", "/mode", { mode: "FIRE" });
  const open = () => simulated().map(({ status }) => status.evacuation || status.lockReleased);
  await soon(() => expect(open()).toEqual(simulated().map(() => true)), 15_000);
  await root.send("POST", "/mode", { mode: "NORMAL" });
  await allWork();
  expect(simulated().filter(({ status }) => status.evacuation)).toEqual([]);
}, 90_000);

test("two new converters take the places of dead ones, whichever addresses they get", async () => {
  await exchange([1, 0, 3, 2, 5, 4], { 4: 501, 5: 502 });
  await allWork();
  await exchange([0, 1, 2, 3, 4, 5], { 4: 501, 5: 502 });
  await allWork();
}, 150_000);
