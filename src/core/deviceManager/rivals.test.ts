/*
 * Runs the device manager against simulated converters on local ports and checks which of two
 * devices with one number ends up with the line, the doors and the row in the database. Each test
 * gets a new manager on a free port, while the database is shared and its converter and controller
 * tables are emptied in between. A test puts one site into the system, lets rivals dial in or be
 * found by a search, and then waits for the outcome, since the manager works on in the background.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { mixedControllers, type Site, type SiteOptions, startSite } from "../../../simulator/index.ts";
import { emptyDatabase } from "../../../test/support/database.ts";
import { DatabaseLine } from "../../../test/support/databaseLine.ts";
import { freePort } from "../../../test/support/freePort.ts";
import { useSettings } from "../../../test/support/settings.ts";
import { openModels } from "../../models/database/open.ts";
import type { Models } from "../../models/registry.ts";
import { AccessGateWayClass } from "../accessGatewayClass.ts";
import { VantelDeviceMangager } from "../deviceManager.ts";
import { ControllerTypeNum } from "../vantelTypes.ts";
import { log } from "./log.ts";
import { NetworkSearch } from "./networkSearch.ts";

/* Two devices on the network name the number of the same converter. */

// The driver reads it when it is loaded.
vi.hoisted(() => {
  // Vitest runs a hoisted callback ahead of the imports; as a plain statement this would come too
  // late.
  process.env.CONVERTER_POLLING_INERVAL = "10";
});

let models: Models;
let manager: VantelDeviceMangager;
let port: number;
const sites: Site[] = [];
const reported = vi.spyOn(log, "report");

beforeAll(async () => {
  const { engine, drop } = await emptyDatabase("sqlite");
  models = await openModels(engine);
  // Vitest calls the returned function after the last test. The connection has to be closed before
  // its database is dropped.
  return async () => {
    await models.connection.close();
    await drop();
  };
});

beforeEach(async () => {
  port = await freePort();
  useSettings({ tcp_server_state: true, tcp_server_port: port });
  await startManager();
});

async function startManager(): Promise<void> {
  const accessGate = new AccessGateWayClass(models);
  accessGate.isReady = true;
  manager = new VantelDeviceMangager({ models, accessGate });
  await manager.loadConvertersDB();
  await manager.connectionHandler();
}

afterEach(async () => {
  await manager.stop();
  // The manager goes first, so that it doesn't poll sites that are being stopped. `splice(0)` also
  // empties the shared list for the next test.
  for (const site of sites.splice(0)) {
    await site.stop();
    expect(site.complaints).toEqual([]);
  }
  await models.Converter.empty();
  await models.Controller.empty();
  // The spy on the journal lives as long as the file, and the tests compare its whole list of
  // keys, so earlier calls have to go.
  vi.clearAllMocks();
});

async function start(options?: SiteOptions): Promise<Site> {
  const site = await startSite(options);
  sites.push(site);
  return site;
}

const soon = (check: () => void | Promise<void>, timeout = 10_000) =>
  vi.waitFor(check, { timeout, interval: 20 });
const keysReported = () => reported.mock.calls.map(([, key]) => key);
const hasDoors = (site: Site) => site.requests.some(({ address }) => Number(address) > 0);

/** Puts a converter into the system, with its controllers. */
async function add(site: Site, connType = "SERVER"): Promise<void> {
  // For SERVER the converter has to dial in itself; for TCP the manager connects to this port. The
  // leading zeros don't matter: the tests find this converter as 214.
  const fields = { address: "127.0.0.1", port: site.port, connType, serial: "00214", state: "ACTIVE" };
  const { id } = await models.Converter.table.insert(fields);
  for (const { address, serial, type } of site.controllers)
    await models.Controller.add({ idOnBus: address, serial, type: ControllerTypeNum[type] }, id);
  await manager.loadConvertersDB();
}

const areOnline = () => {
  const controllers = [...manager.converter.controllers()];
  // Compares the whole list, so a missing or a fifth controller fails as well as one that is
  // offline.
  expect(controllers.map(({ status }) => status)).toEqual(Array(4).fill("ONLINE"));
};

/**
 * Controllers unlike those of a default site, so a rival with these can be told from the converter
 * by its doors.
 */
const stranger = { controllers: mixedControllers(4, 500) };

const isConnected = ({ lines }: Site) => lines.at(-1)?.client !== undefined;

test.each(["SERVER", "TCP"])(
  "whoever dials in under the number of a converter that works gets none of its doors: %s",
  async (connType) => {
    const site = await start();
    await add(site, connType);
    if (connType === "SERVER") await site.dial("127.0.0.1", port);
    await soon(areOnline);
    // The first rival has the same controllers as the converter itself, so these alone must not
    // let it in either. The three come one after another, and yet the journal gets a single row.
    for (const rival of [await start(), await start(stranger), await start(stranger)]) {
      await rival.dial("127.0.0.1", port);
      await soon(() => expect(isConnected(rival)).toBe(false));
      expect(hasDoors(rival)).toBe(false);
    }
    areOnline();
    expect(keysReported()).toEqual(["CONVERTER_NUMBER_TWICE"]);
  },
);

test.each([
  ["NORMAL", 8000],
  ["FIRE", 3000],
] as const)(
  "a converter whose line has died without a word is back soon, in the mode %s",
  async (mode, limit) => {
    const site = await start();
    await add(site);
    // The converter dials in through a relay, which can then go quiet without closing the
    // connection at either end.
    const line = await DatabaseLine.to(port);
    await site.dial("127.0.0.1", line.port);
    await soon(areOnline);
    line.set("hanging");
    // The mode changes while the old line hangs, so in a fire the doors can learn of it only over
    // the new one.
    manager.setMode(mode);
    const before = site.requests.length;
    await site.dial("127.0.0.1", port);
    const isEvacuated = ({ status }: Site["controllers"][number]) => status.evacuation || status.lockReleased;
    await soon(() => {
      // More than 20 further requests show that polling has truly resumed, not just that a
      // connection was accepted. The limit covers this and the evacuation together: 3000 ms in a
      // fire, 8000 ms otherwise.
      expect(site.requests.length).toBeGreaterThan(before + 20);
      expect(site.controllers.every(isEvacuated)).toBe(mode === "FIRE");
    }, limit);
    await soon(areOnline);
    expect(keysReported()).toEqual(["CONVERTER_LINE_REPLACED"]);
    line.close();
  },
);

test("a converter gets its line back from whoever took it meanwhile, and has not its controllers", async () => {
  const site = await start();
  await add(site);
  const rival = await start(stranger);
  await rival.dial("127.0.0.1", port);
  // Nobody else is on the line yet, so the rival is taken for the converter 214 at first. Without
  // this wait the true one could be there before the rival has got anywhere.
  await soon(() => expect(manager.converter.getConverter("214")?.isAnswering).toBe(true));
  await site.dial("127.0.0.1", port);
  await soon(areOnline);
  await soon(() => expect(isConnected(rival)).toBe(false));
  expect(keysReported()).toEqual(["CONVERTER_NUMBER_TWICE"]);
});

test.each([1, 2])(
  "a converter that dials in keeps its doors when its answer %i is damaged, also after a restart of the server",
  async (every) => {
    const site = await start();
    await add(site);
    site.fault("misleading", { every });
    await site.dial("127.0.0.1", port);
    await soon(areOnline);
    await manager.stop();
    // The new manager uses the same port and the same rows. The test doesn't dial again, so the
    // doors come back only if the connection is renewed without its help.
    await startManager();
    await soon(areOnline);
  },
);

/** Lets the next search on the network hear the converter 214 at these ports. */
async function search(...ports: number[]): Promise<void> {
  const info = { type: "K480-WEB", firmwareVersion: "3.0.75", serial: "00214", mode: undefined };
  const line = { num: 1, type: "TCP", address: "127.0.0.1", client: "0.0.0.0" } as const;
  const found = ports.map((port) => ({ info, line: { ...line, port } }));
  // Holds for one search only. Each port becomes an answer of its own, all under one number, and
  // without ports the search finds nobody.
  vi.spyOn(NetworkSearch.prototype, "scanIPdevice").mockResolvedValueOnce(found);
  await manager.scanDevice();
}

test("a converter is back at its place after a power cut, wherever a false answer has led the system", async () => {
  const site = await start();
  await add(site, "TCP");
  await soon(areOnline);
  await site.offline();
  // The search must come after the converter is known to be gone: while it answers, such an answer
  // leads nowhere, as the end of this test shows.
  await soon(() => expect(manager.converter.getConverter("214")?.status).toBe("DISCONNECTED"));
  const rival = await start(stranger);
  await search(rival.port);
  await soon(() => expect(hasDoors(rival)).toBe(true));
  // The false address has reached the database, so the restart below begins from the wrong place.
  expect(await models.Converter.table.findOne()).toMatchObject({ port: rival.port });

  // Nothing of it is lost when the server had no power either.
  await manager.stop();
  await site.online();
  await startManager();
  await soon(areOnline);
  expect(await models.Converter.table.findOne()).toMatchObject({ port: site.port, connType: "TCP" });
  // The rival is named first this time, but the converter is online at its own place, so neither
  // the doors nor the row may change.
  await search(rival.port, site.port);
  areOnline();
  expect(await models.FormerPlace.table.findAll()).toEqual([]);
});

test("a converter is back at its place also when another one has got that meanwhile", async () => {
  const site = await start();
  await add(site, "TCP");
  await soon(areOnline);
  const rival = await start(stranger);
  // A second converter of the system, 999, is entered at the very port where the rival answers as
  // 214.
  const dead = { address: "127.0.0.1", port: rival.port, connType: "TCP", serial: "00999", state: "ACTIVE" };
  await models.Converter.table.insert(dead);
  await site.offline();
  await soon(() => expect(manager.converter.getConverter("214")?.status).toBe("DISCONNECTED"));
  await manager.loadConvertersDB();
  const ports = async () => (await models.Converter.table.findAll()).map(({ port }) => port);
  await soon(async () => {
    await search();
    // The two rows have swapped their ports: 214, inserted first, is now at the rival's, and 999
    // has got the place of 214.
    expect(await ports()).toEqual([rival.port, site.port]);
  });
  await site.online();
  await soon(async () => {
    // Only the date is mocked, so the timers of `soon` and of the lines run on. As Date.now() then
    // returns the mocked time, each further attempt moves the clock on by another minute.
    vi.setSystemTime(Date.now() + 60_000);
    await manager.connectionHandler();
    // Both rows are back where they began, so the return of 214 costs 999 nothing.
    expect(await ports()).toEqual([site.port, rival.port]);
  });
  vi.useRealTimers();
  await soon(areOnline);
});

test("a converter that has truly moved stays there, whoever is at its former address now", async () => {
  const site = await start();
  await add(site, "TCP");
  await soon(areOnline);
  // Stopped for good rather than taken offline, which frees the port for the rival that is started
  // on it below.
  await site.stop();
  await soon(() => expect(manager.converter.getConverter("214")?.status).toBe("DISCONNECTED"));
  // A default site again, so it has the same controllers as the first one and passes for the same
  // converter at a new port.
  const moved = await start();
  await search(moved.port);
  await soon(areOnline);
  const rival = await start({ ...stranger, port: site.port });
  vi.setSystemTime(Date.now() + 60_000);
  await manager.connectionHandler();
  await soon(() => expect(keysReported()).toContain("CONVERTER_NUMBER_TWICE"));
  vi.useRealTimers();
  // Makes sure that the rival at the old address has really been questioned. Otherwise the
  // unchanged row below would prove nothing.
  await soon(() => expect(rival.requests.length).toBeGreaterThan(6));
  expect(await models.Converter.table.findOne()).toMatchObject({ port: moved.port });
  areOnline();
});

test("hundreds of answers under one number lead to one other place, and to two rows of the journal", async () => {
  const site = await start();
  await add(site, "TCP");
  await soon(areOnline);
  // The true port comes last of 301, so the converter must keep its doors however many other
  // places are named before it.
  await search(...Array.from({ length: 300 }, (_, index) => index + 1), site.port);
  areOnline();
  expect(keysReported()).toEqual(["CONVERTER_NUMBER_TWICE"]);
  await site.offline();
  await soon(() => expect(manager.converter.getConverter("214")?.status).toBe("DISCONNECTED"));
  // The same 300 ports without the true one, while the converter is gone: now it is moved, but the
  // journal gets only one more row for it.
  await search(...Array.from({ length: 300 }, (_, index) => index + 1));
  expect(keysReported()).toEqual(["CONVERTER_NUMBER_TWICE", "CONVERTER_UPDATE_OK"]);
});
