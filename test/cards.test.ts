/*
 * Checks that cards reach the doors although a full write is interrupted by a command, a fire, a
 * killed server or a door that is off line. The setup fills the database through the models,
 * closes that connection and only then starts the server on the same engine. Tests change things
 * through the server's interface, and compare the result with the memory of the simulated
 * controllers. Slowing the line down stretches a write, so that the disturbance falls into the
 * middle of it.
 */
import { expect, test, vi } from "vitest";
import { type Site, startSite } from "../simulator/index.ts";
import { openModels } from "../src/models/database/open.ts";
import type { SyncHistoryRow } from "../src/routes/controllerSynchronisation.ts";
import { emptyDatabase } from "./support/database.ts";
import { storeDevices } from "./support/devices.ts";
import { type Browser, TestServer } from "./support/server.ts";
import { setUp } from "./support/setUp.ts";

/* A write of all cards takes long. Whatever happens meanwhile, the doors end up with the right ones. */

const CARDS = 3000;
/** A door in a zone of one person, and a large one that everybody may open. */
const [OFFICE, GATE] = [2, 5];
const ANNA = "A00001";

let site: Site;
let server: TestServer;
let browser: Browser;
let ids: Map<number, number>;
let anna: number;
let reasonId: number;

setUp(async () => {
  site = await startSite();
  const { engine, drop } = await emptyDatabase("sqlite");
  ids = await storeDevices(engine, site);
  const models = await openModels(engine);
  const { connection, Controller, Employee, Entity, Identifier, Parameter, Period, ReasonsLockMode } = models;
  reasonId = (await ReasonsLockMode.table.insert({ fullTitel: "Holiday", abbreviation: "H" })).id;
  const person = { fullName: "Anna Berg", accessTypeSource: "entity", isGuest: false, state: 1 };
  anna = (await Employee.table.insert(person)).id;
  const visitors = await Employee.table.insert({ ...person, fullName: "Visitors" });
  for (const [address, employeeId] of [[OFFICE, anna] as const, [GATE, visitors.id] as const]) {
    const zone = await Entity.table.insert({ name: `Zone ${address}`, isPeriodInheritance: false, state: 1 });
    await Controller.table.update({ entityId: zone.id }, { id: ids.get(address) ?? 0 });
    const always = { number: 1, days: 127, from: 0, to: 86_340_000, active: true };
    await Period.table.insert({ ...always, entityId: zone.id });
    await Parameter.table.insert({ employeeId, entityId: zone.id, accessTypeSource: "ever" });
  }
  // Six digits each, from B00000 to B00BB7 for 3000 cards, so none equals Anna's. Six zeros in
  // front make the twelve digits that are stored.
  const numbers = Array.from({ length: CARDS }, (_, index) => (0xb00000 + index).toString(16).toUpperCase());
  await Identifier.table.insertAll([
    { number: `000000${ANNA}`, active: 1, employeeId: anna },
    ...numbers.map((number) => ({ number: `000000${number}`, active: 1, employeeId: visitors.id })),
  ]);
  await connection.close();
  server = await TestServer.start({ engine });
  browser = await server.asRoot();
  return async () => {
    // The server goes first, so that nothing talks to the site any more when it stops and its
    // complaints are checked.
    await server.remove();
    await site.stop();
    expect(site.complaints).toEqual([]);
    await drop();
  };
});

async function ask<Data>(method: string, path: string, body?: object): Promise<Data> {
  const reply = await browser.send(method, path, body);
  const { messageCode, data } = reply.body as { messageCode: string; data: Data };
  // The path is compared along with the code so that a failure names the request that was refused.
  expect([path, messageCode]).toEqual([path, expect.stringMatching(/_OK$/)]);
  return data;
}

const soon = (check: () => unknown, timeout = 20_000) => vi.waitFor(check, { timeout, interval: 50 });
const cardsAt = (address: number) => site.controller(address).cards().length;
const synchronise = () => ask("PUT", "/workersManagment/workers/sync");

/**
 * Actions of one door, the newest first: a finished write shows SUCCESS before its START.
 */
async function history(address: number): Promise<string[]> {
  const path = `/controller/${ids.get(address)}/sync/history`;
  const { data } = await ask<{ data: SyncHistoryRow[] }>("GET", path);
  return data.map(({ action }) => action);
}

test("during a write of all cards doors open at once and a fire evacuates them, and it goes on after that", async () => {
  // The write is asked for only once the server has begun to talk to the large door.
  await soon(() => expect(site.requests.some(({ address }) => address === GATE)).toBe(true));
  site.slowDown(2);
  await synchronise();
  // Over 100 of 3000 cards shows that the write is under way when the door command comes.
  await soon(() => expect(cardsAt(GATE)).toBeGreaterThan(100), 30_000);
  const begin = Date.now();
  await ask("POST", `/converter/1/controller/${ids.get(OFFICE)}/door`, { direction: 0 });
  expect(Date.now() - begin).toBeLessThan(1000);
  site.controller(3).fire(true);
  await soon(() => expect(site.controller(OFFICE).status.evacuation).toBe(true), 10_000);
  // The gate is still incomplete, so the evacuation has overtaken the write instead of waiting for
  // its end.
  expect(cardsAt(GATE)).toBeLessThan(CARDS);
  site.endFaults();
  site.controller(3).fire(false);
  // The input alone doesn't end the fire: the mode has to be set back before the rest of the cards
  // is expected.
  await ask("POST", "/mode", { mode: "NORMAL" });
  await soon(() => expect(cardsAt(GATE)).toBe(CARDS), 60_000);
  await soon(async () => expect((await history(GATE))[0]).toBe("SUCCESS"));
}, 120_000);

test("a door gets all its cards when the server was killed while it wrote them", async () => {
  // Somebody has cleared most of its memory.
  for (const bank of [0, 1])
    site
      .controller(GATE)
      .memory(0xa0, bank)
      .fill(0x55, 0xc0 + 8 * 500);
  // A card that the database doesn't know. It has to be gone in the end, so a write that merely
  // adds what is missing wouldn't pass.
  site.controller(GATE).put("DDDDDD");
  site.slowDown(2);
  await synchronise();
  await soon(() => expect(cardsAt(GATE)).toBeGreaterThan(600), 60_000);
  // SIGKILL can't be caught, so the server has no chance to note where it stopped.
  await server.stop("SIGKILL");
  expect(cardsAt(GATE)).toBeLessThan(CARDS);
  site.endFaults();
  await server.start();
  browser = await server.asRoot();
  await soon(() => expect(cardsAt(GATE)).toBe(CARDS), 60_000);
  // Newest first: the killed write left a START without an end, and the one after the restart has
  // its own START and a SUCCESS.
  await soon(async () => expect((await history(GATE)).slice(0, 3)).toEqual(["SUCCESS", "START", "START"]));
  expect(site.controller(GATE).badge("DDDDDD", "in")).toBe("unknown");
}, 120_000);

test("an absence takes the card out of every door, and its end brings it back, also to one that was off line", async () => {
  // Each retry holds the card to the door again, so the answer shows what the controller knows at
  // that moment.
  const badge = () => site.controller(OFFICE).badge(ANNA, "in");
  await synchronise();
  await soon(() => expect(badge()).toBe("admitted"));
  const now = Date.now();
  // It began a second ago, so it applies at once, and would last another hour: within the test
  // only the DELETE ends it.
  const absence = { dateFrom: now - 1000, dateTo: now + 3_600_000, status: true, reasonId };
  const { id } = await ask<{ id: number }>("POST", `/reason-lock-employee/${anna}`, {
    ...absence,
    isIncludeReport: false,
  });
  await soon(() => expect(badge()).toBe("unknown"));

  site.controller(OFFICE).offline();
  await ask("DELETE", `/reason-lock-employee/${id}`, { deleteDescription: "back early" });
  const actions = `/controller/${ids.get(OFFICE)}/actions?draw=1&start=0&length=10&search[value]=`;
  // Exactly one row: the card's return is waiting for the door. Without this wait the door could
  // be back before the change was recorded, and the test would prove nothing about being off line.
  await soon(async () => expect(await ask("GET", actions)).toMatchObject({ data: [{}] }), 40_000);
  site.controller(OFFICE).online();
  await soon(() => expect(badge()).toBe("admitted"), 40_000);
});
