/*
 * Six simulated converters are restarted on exchanged ports, and the server has to find out which
 * of them now answers where. `exchange` deals out the ports, `areBack` waits until each record
 * points to its converter again, and `allWork` opens each door to prove that the command reaches
 * that one. The tests build on one another: `sites` holds the converters as the test before left
 * them, and the last test needs a converter that an earlier one brought in.
 */
import { expect, test, vi } from "vitest";
import { mixedControllers, type Site, startSite } from "../simulator/index.ts";
import type { Engine } from "../src/models/database/connection.ts";
import { openModels } from "../src/models/database/open.ts";
import { emptyDatabase } from "./support/database.ts";
import { storeDevices } from "./support/devices.ts";
import { type Browser, TestServer } from "./support/server.ts";
import { setUp } from "./support/setUp.ts";

/* After a power cut the router gives out its addresses in another order. */

interface Converter {
  inSystem: boolean;
  line: { port: number };
}

interface Door {
  id: number;
  serial: string;
  status: string;
  inSystem: boolean;
  converter: { id: number };
}

/** How many doors each converter has. */
const BUSES = [0, 3, 4, 5, 6, 7];

let sites: Site[];
/**
 * The ports of the first start, by bus. They stay as they are, and `exchange` hands them out in
 * another order.
 */
let ports: number[];
let server: TestServer;
let root: Browser;

setUp(async () => {
  sites = await Promise.all(BUSES.map((_, bus) => converter(bus)));
  ports = sites.map(({ port }) => port);
  const { engine, drop } = await emptyDatabase("sqlite");
  // One after the other, so that the records get the order of `sites`, by which `areBack` compares
  // them.
  for (const site of sites) await storeDevices(engine, site);
  server = await TestServer.start({ engine, env: { DEF_SERCH_INTEREVAL: "1000" } });
  root = await server.asRoot();
  await areBack();
  await areNumbered(engine);
  return async () => {
    await server.remove();
    await stopAll();
    await drop();
  };
});

/** Until its record has a number, a converter can't be told from another one that has come to its address. */
async function areNumbered(engine: Engine): Promise<void> {
  const models = await openModels(engine);
  await soon(async () => {
    const records = await models.Converter.table.findAll();
    expect(records.filter(({ serial }) => !serial)).toEqual([]);
  }, 10_000);
  await models.connection.close();
}

function converter(bus: number, serial = 400 + bus, port = 0): Promise<Site> {
  // The doors depend on the bus and not on `serial`, so another converter in the same place has
  // the same doors behind it.
  return startSite({ serial, port, controllers: mixedControllers(BUSES[bus] ?? 0, 400 + bus) });
}

async function stopAll(): Promise<void> {
  await Promise.all(sites.map((site) => site.stop()));
  expect(sites.flatMap(({ complaints }) => complaints)).toEqual([]);
}

/** All converters lose their power, and each comes back at the former address of another one. Some are new. */
async function exchange(order: readonly number[], successors: Readonly<Record<number, number>> = {}) {
  // All ports must be free before the converters start on each other's.
  await stopAll();
  // `order[bus]` is the place whose port the converter gets. With 1, 2, 3, 4, 5, 0 converter 0
  // starts on the port of converter 1, and converter 5 on that of converter 0.
  sites = await Promise.all(order.map((place, bus) => converter(bus, successors[bus], ports[place])));
}

const soon = (check: () => void | Promise<void>, timeout: number) =>
  vi.waitFor(check, { timeout, interval: 100 });

const simulated = () => sites.flatMap(({ controllers }) => controllers);

async function list<Rows>(what: string): Promise<Rows> {
  return ((await root.get(`/${what}?draw=1&start=0&length=100`)).body as { data: Rows }).data;
}

/** Answers with the doors once each record has its own converter, and all doors are there. */
async function areBack(): Promise<Door[]> {
  let doors: Door[] = [];
  await soon(async () => {
    const { data } = await list<{ data: Converter[] }>("converters");
    // The search also finds those of other tests.
    const known = data.filter(({ inSystem }) => inSystem);
    // The order counts: the first record must show the port of the first site, and so on. The same
    // ports on the wrong records would fail.
    expect(known.map(({ line }) => line.port)).toEqual(sites.map(({ port }) => port));
    doors = await list<Door[]>("controllers");
    expect(doors.map(({ status }) => status)).toEqual(simulated().map(() => "ONLINE"));
  }, 60_000);
  return doors;
}

/** Each door opens, and no other one in its place. */
async function allWork(): Promise<void> {
  const doors = await areBack();
  const openings = () => simulated().map((door) => door.events().length);
  for (const { id, serial, converter } of doors) {
    // The events of each door are counted before the command. After it the door with the right
    // serial must have exactly one more, and all others as many as before.
    const before = openings();
    const open = () =>
      root.send("POST", `/converter/${converter.id}/controller/${id}/door`, { direction: "0" });
    let reply = await open();
    // A door that has just left a fire refuses until it has told so, and stays shut.
    while (reply.status === 423) reply = await open();
    expect(reply).toMatchObject({ status: 200 });
    const opened = simulated().findIndex((door) => door.serial === Number(serial));
    expect(openings()).toEqual(before.with(opened, (before[opened] ?? 0) + 1));
  }
}

test("converters that come back with exchanged addresses keep their doors", async () => {
  await exchange([1, 2, 3, 4, 5, 0]);
  await allWork();
}, 90_000);

test("so they do when the server is off meanwhile", async () => {
  // The server is killed first, so it can learn of the exchange only when it starts again.
  await server.stop("SIGKILL");
  await exchange([3, 0, 5, 1, 2, 4]);
  await server.start();
  root = await server.asRoot();
  await allWork();
}, 90_000);

test("a fire opens every door before each converter is back in its place", async () => {
  await exchange([5, 4, 3, 2, 1, 0]);
  await root.send("POST", "/mode", { mode: "FIRE" });
  const areOpen = () => {
    // A door counts as open in either state, in evacuation or with its lock released.
    const locked = simulated().filter(({ status }) => !status.evacuation && !status.lockReleased);
    expect(locked).toEqual([]);
  };
  await soon(areOpen, 15_000);
  await areBack();
  // Putting the records right must not lock a door again while the fire goes on.
  await soon(areOpen, 5000);
  await root.send("POST", "/mode", { mode: "NORMAL" });
  // All doors must have left the fire before they are tried one by one.
  await soon(async () => {
    expect((await root.get("/mode")).body).toMatchObject({ data: { stillEvacuated: 0 } });
  }, 20_000);
  await allWork();
  expect(simulated().filter(({ status }) => status.evacuation)).toEqual([]);
}, 90_000);

test("new converters take the places of dead ones, whichever addresses they get", async () => {
  // The places 0, 4 and 5 get converters with new serials, and all ports are exchanged too. The
  // second exchange keeps those serials and gives each place its first port back, so now the new
  // converters are the ones to be recognised.
  await exchange([1, 0, 3, 2, 5, 4], { 0: 500, 4: 501, 5: 502 });
  await allWork();
  await exchange([0, 1, 2, 3, 4, 5], { 0: 500, 4: 501, 5: 502 });
  await allWork();
}, 150_000);

test("the doors of a new converter can be added at once, though it was first met in another one's place", async () => {
  const bus = 3;
  const former = sites[bus] as Site;
  const serial = 510;
  await server.stop();
  await former.stop();
  // Place 3 kept its own converter above, so the default serial 403 still holds. It moves to
  // another port, while the newcomer takes the former one, with three doors instead of five.
  const moved = await converter(bus);
  sites[bus] = moved;
  const newcomer = await startSite({ serial, port: former.port, controllers: mixedControllers(3, serial) });
  await server.start();
  root = await server.asRoot();
  const strangers = async () => (await list<Door[]>("controllers")).filter(({ inSystem }) => !inSystem);
  // The newcomer's three doors must have turned up before the two converters announce themselves,
  // so that it is really met in the other one's place first.
  await soon(async () => expect(await strangers()).toHaveLength(3), 20_000);
  moved.announce();
  newcomer.announce();
  await areBack();

  const found = async () => {
    const { data } = await list<{ data: Converter[] }>("converters");
    return data.find(({ line }) => line.port === newcomer.port);
  };
  // Now it is listed as a converter of its own, and no door is counted for it yet.
  await soon(async () => expect(await found()).toMatchObject({ inSystem: false, controllerQty: 0 }), 20_000);
  await root.send("POST", "/converter", await found());
  // `areBack` goes by `sites`, so the newcomer belongs there as soon as it is in the system, and
  // at the end, as its record is the last.
  sites.push(newcomer);
  await soon(async () => expect(await strangers()).toHaveLength(3), 20_000);
  for (const door of await strangers()) {
    const added = await root.send("POST", `/converter/${door.converter.id}/controller`, door);
    expect(added).toMatchObject({ body: { messageCode: "CONTROLLER_CONVERTER_ADD_OK" } });
  }
  await allWork();
}, 90_000);

// One try: its record is left from above.
test("a used converter takes the place of a dead one, though it has a record of its own", {
  retry: 0,
  timeout: 60_000,
}, async () => {
  await stopAll();
  const online = async () => (await list<Door[]>("controllers")).filter(({ status }) => status === "ONLINE");
  // The server must have seen all doors go. Otherwise doors still listed as online from before
  // could meet the last check.
  await soon(async () => expect(await online()).toEqual([]), 20_000);
  const bus = 5;
  // Serial 500 stood in place 0 above, hence its own record. Now it comes up on the port of place
  // 5 with the seven doors of that place, and these must get online.
  const used = await converter(bus, 500, ports[bus]);
  sites = [used];
  // Whoever looks for converters can be faster than a line on which each answer takes its time.
  used.slowDown(20);
  await soon(async () => expect(await online()).toHaveLength(BUSES[bus] ?? 0), 40_000);
});
