/*
 * Plays random rounds of a fire and its end on two simulated sites with one server, while lines,
 * doors and the server itself break down. A round starts a fire, makes trouble, repairs it and
 * waits until the doors are open, then does the same for the end of the fire. The sites, doors,
 * server and login are shared by the rounds, so each has to leave the doors locked and the inputs
 * open. What the doors report is compared with isBurning, which the test keeps itself.
 */
import { setTimeout as delay } from "node:timers/promises";
import { beforeAll, expect, vi } from "vitest";
import { type Controller, mixedControllers, type Site, startSite } from "../simulator/index.ts";
import { emptyDatabase } from "./support/database.ts";
import { loseClock, storeDevices } from "./support/devices.ts";
import { below, pick, testRounds } from "./support/rounds.ts";
import { type Browser, TestServer } from "./support/server.ts";

/*
 * Whatever breaks in a fire, all doors open that can be reached. Whatever breaks after its end, they lock, unless their own
 * fire inputs hold them open, and no alarm comes back.
 */

const LIMIT_MS = 15_000;

interface Door {
  id: number;
  controller: Controller;
  /** Its fire input is closed. */
  isBurning: boolean;
}

/**
 * Set once for the file, except browser, which is replaced whenever the server starts again.
 */
let sites: Site[];
let doors: Door[];
let server: TestServer;
let browser: Browser;

beforeAll(async () => {
  const { engine, drop } = await emptyDatabase("sqlite");
  sites = await Promise.all(
    [214, 215].map((serial) => startSite({ serial, controllers: mixedControllers(4, serial) })),
  );
  doors = [];
  for (const site of sites) {
    site.slowDown(20);
    const ids = await storeDevices(engine, site);
    for (const controller of site.controllers)
      doors.push({ id: ids.get(controller.address) ?? 0, controller, isBurning: false });
  }
  server = await TestServer.start({ engine });
  browser = await server.asRoot();
  // Vitest runs the returned function after the tests. The complaints of the sites are looked at
  // last, so that a failure there doesn't keep anything from being cleaned up.
  return async () => {
    await server.remove();
    for (const site of sites) await site.stop();
    await drop();
    expect(sites.flatMap(({ complaints }) => complaints)).toEqual([]);
  };
});

function closeInput(door: Door): void {
  // The flag and the input have to change together, as areLocked derives from the flag which doors
  // may stay open.
  door.isBurning = true;
  door.controller.fire(true);
}

/** Of a long journal the newest records are read first. */
function fillJournal({ controller }: Door): void {
  for (let badges = below(300); badges > 0; badges--) controller.badge("1A2B3C", "in");
}

/**
 * Looks up browser at each call, so it uses the new login after the server was started again.
 */
const setMode = (mode: string) => browser.send("POST", "/mode", { mode });
const switchDoor = ({ id }: Door, state: 0 | 1) => browser.send("PUT", `/controller/${id}/state/${state}`);

/**
 * Functions, so that nothing breaks before one is picked, and the doors are chosen at that moment.
 */
const troubles = [
  () => pick(...sites).offline(),
  () => pick(...doors).controller.offline(pick("gone", "mute", "silent")),
  // Once the server knows of a fire it refuses that.
  () => switchDoor(pick(...doors.filter(({ isBurning }) => !isBurning)), 0),
  () => loseClock(pick(...doors).controller),
  () => pick(...doors).controller.restart(),
  () => fillJournal(pick(...doors)),
  () => browser.send("PUT", "/workersManagment/workers/sync"),
  async () => {
    await server.stop(pick("SIGKILL", "SIGTERM"));
    await server.start();
    browser = await server.asRoot();
  },
];

async function makeTrouble(): Promise<void> {
  // Troubles aren't undone in between, so several can pile up. None at all is possible, too.
  for (let quantity = below(5); quantity > 0; quantity--) {
    await pick<() => unknown>(...troubles)();
    await delay(below(1000));
  }
}

/** Doors that were away have lost their power. */
async function repair(): Promise<void> {
  for (const { controller } of doors) {
    // The absence has to be looked at before online() brings the door back.
    if (controller.absence) controller.restart();
    controller.online();
  }
  for (const site of sites) await site.online();
  // Switches on the doors that a trouble may have switched off. For the others it changes nothing.
  for (const door of doors) await switchDoor(door, 1);
}

/**
 * Both sides of a comparison come from doors through this, so they have the same order.
 */
const serials = (some: Door[]) => some.map(({ controller }) => controller.serial);
const openDoors = () =>
  serials(doors.filter(({ controller: { status } }) => status.evacuation || status.lockReleased));

const within = (check: () => unknown) => vi.waitFor(check, { timeout: LIMIT_MS, interval: 50 });

/**
 * With one closed input it expects one open door, heldByInputs 1 and stillEvacuated 0.
 */
async function areLocked(): Promise<void> {
  const burning = doors.filter(({ isBurning }) => isBurning);
  expect(openDoors()).toEqual(serials(burning));
  const state = { mode: "NORMAL", stillEvacuated: 0, heldByInputs: burning.length };
  expect(await browser.get("/mode")).toMatchObject({ body: { data: state } });
}

testRounds(
  "a fire opens all doors, and its end locks them, in rounds of broken lines and kills",
  3,
  async () => {
    // A fire begins in one of two ways: by the switch or by the input of a door.
    if (pick(true, false)) await setMode("FIRE");
    else closeInput(pick(...doors));
    await makeTrouble();
    await repair();
    await within(() => expect(openDoors()).toEqual(serials(doors)));

    await setMode("NORMAL");
    await makeTrouble();
    await repair();
    await within(areLocked);
    // An alarm that comes back late would show after these two seconds, though the first check has
    // passed.
    await delay(2000);
    await areLocked();

    // Leaves no input closed for the next round.
    for (const door of doors.filter(({ isBurning }) => isBurning)) {
      door.isBurning = false;
      door.controller.fire(false);
    }
    await within(areLocked);
  },
);
