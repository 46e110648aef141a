/*
 * Lets cards pass at simulated doors while lines break, devices restart and the server is killed,
 * and checks that the database ends up with the same cards per door. Each card is noted in its
 * door's list as it is badged, and the same lists are read back from the events. A round makes
 * trouble first, then mends the lines and waits until both agree. The lists go on from round to
 * round, so a late duplicate of an earlier round shows up as well.
 */
import { setTimeout as delay } from "node:timers/promises";
import { beforeAll, expect, vi } from "vitest";
import { FAULTS } from "../simulator/faults.ts";
import { type Controller, type Site, startSite } from "../simulator/index.ts";
import { openModels } from "../src/models/database/open.ts";
import type { Models } from "../src/models/registry.ts";
import { emptyDatabase } from "./support/database.ts";
import { loseClock, storeDevices } from "./support/devices.ts";
import { below, pick, testRounds } from "./support/rounds.ts";
import { TestServer } from "./support/server.ts";

/* Whatever breaks while people pass, each passage is recorded once, and in the order of its door. */

const LIMIT_MS = 40_000;

interface Door {
  id: number;
  controller: Controller;
  /** The cards at its readers since the beginning. Each comes once. */
  presented: number[];
}

let site: Site;
let server: TestServer;
let models: Models;
let doors: Door[];
/**
 * Counting up gives each passage a card of its own, a00001 first, so a lost, doubled or swapped
 * record can be told by its number.
 */
let lastCard = 0xa00000;

beforeAll(async () => {
  site = await startSite();
  const { engine, drop } = await emptyDatabase("sqlite");
  const ids = await storeDevices(engine, site);
  doors = site.controllers.map((controller) => {
    return { id: ids.get(controller.address) ?? 0, controller, presented: [] };
  });
  models = await openModels(engine);
  server = await TestServer.start({ engine });
  return async () => {
    await server.remove();
    await site.stop();
    await models.connection.close();
    await drop();
    // Checked after the server has stopped, so complaints up to its very end count.
    expect(site.complaints).toEqual([]);
  };
});

function pass({ controller, presented }: Door, quantity: number): void {
  for (let passage = 0; passage < quantity; passage++) {
    controller.badge((++lastCard).toString(16), pick("in", "out"));
    presented.push(lastCard);
  }
}

async function restartServer(signal: NodeJS.Signals): Promise<void> {
  await server.stop(signal);
  await server.start();
}

/** People go on passing while the server can't write. */
function occupyDatabase(): Promise<void> {
  return models.connection.transaction(async () => {
    // Deleting takes SQLite's write lock, whether a row matches or not, and the transaction holds
    // it through the delay.
    await models.Version.table.delete({ id: 0 });
    pass(pick(...doors), 3);
    await delay(below(3000));
  });
}

const troubles = [
  () => site.offline(),
  () => site.online(),
  () => pick(...doors).controller.offline(pick("gone", "mute", "silent")),
  () => pick(...doors).controller.online(),
  () => pick(...doors).controller.restart(),
  () => loseClock(pick(...doors).controller),
  () => restartServer(pick("SIGKILL", "SIGTERM")),
  occupyDatabase,
];

async function recorded(): Promise<number[][]> {
  // Sorted by id and not by the time of the event, so passages stored in the wrong order fail the
  // comparison.
  const rows = await models.AccessGateWayEvent.table.find({ order: [["id", "ASC"]] });
  return doors.map(({ id }) => rows.flatMap(({ cntrlId, number }) => (cntrlId === id ? number : [])));
}

async function round(): Promise<void> {
  // A bit that breaks unnoticed makes another card of one.
  for (const kind of FAULTS.filter((kind) => kind !== "misleading"))
    site.fault(kind, { times: below(20), every: 5 + below(60), ms: below(1000) });
  for (let quantity = 5 + below(15); quantity > 0; quantity--) {
    pass(pick(...doors), 1 + below(pick(3, 60)));
    if (below(3) === 0) await pick<() => unknown>(...troubles)();
    await delay(below(pick(50, 1000)));
  }

  // Passages still kept in a device can arrive only once the lines are whole again, so the repair
  // comes before the wait.
  site.endFaults();
  for (const { controller } of doors) controller.online();
  await site.online();
  const areRecorded = async () => expect(await recorded()).toEqual(doors.map(({ presented }) => presented));
  await vi.waitFor(areRecorded, { timeout: LIMIT_MS, interval: 300 });
}

testRounds("whoever passes is recorded once, in rounds of broken lines and kills", 2, round);
