/*
 * A server runs against simulated controllers, and cards are held to their readers to see who gets
 * in. Each test stores a person and a card over HTTP with `addPerson`, then polls with `soon`,
 * because the server passes changes on to the controllers in its own time. `badge` asks the
 * simulated controller directly, so it shows what has arrived at the door and not what the server
 * believes. Each test has a card number of its own.
 */
import ExcelJS from "exceljs";
import { expect, test, vi } from "vitest";
import { type Site, startSite } from "../simulator/index.ts";
import type { PendingCardAction } from "../src/routes/controllerActions.ts";
import type { SyncHistoryRow, SyncStatus } from "../src/routes/controllerSynchronisation.ts";
import { emptyDatabase } from "./support/database.ts";
import { storeDevices } from "./support/devices.ts";
import { newPerson, newZone } from "./support/places.ts";
import { type Browser, TestServer } from "./support/server.ts";
import { setUp } from "./support/setUp.ts";

/* Whoever is given access gets in, at the hours of the zone, and whoever loses it stays out. */

const [OFFICE, YARD] = [2, 3];
const [ANNA, BORIS, CARL, DORA, EMMA] = ["A00001", "B00001", "C00001", "D00001", "E00001"];
const HOUR = 3_600_000;
/**
 * The last minute is left out, so a day ends at 23:59.
 */
const WHOLE_DAY = 24 * HOUR - 60_000;

let site: Site;
let server: TestServer;
let browser: Browser;
/** Their ids by address. */
let controllers: Map<number, number>;
/**
 * Their ids by the address of the controller, so the places 0 and 1 stay empty.
 */
const zones: number[] = [];

setUp(async () => {
  site = await startSite();
  const { engine, drop } = await emptyDatabase("sqlite");
  controllers = await storeDevices(engine, site);
  server = await TestServer.start({ engine });
  browser = await server.asRoot();
  for (const [name, address] of [["Office", OFFICE] as const, ["Yard", YARD] as const]) {
    await ask("POST", "/object", zone(name, address));
    const all = await ask<{ id: number; name: string }[]>("GET", "/objectList");
    zones[address] = all.find((one) => one.name === name)?.id ?? 0;
  }
  return async () => {
    // The server goes before the site and the database that it uses.
    await server.remove();
    await site.stop();
    expect(site.complaints).toEqual([]);
    await drop();
  };
});

async function ask<Data>(method: string, path: string, body?: object): Promise<Data> {
  const reply = await browser.send(method, path, body);
  const { messageCode, data } = reply.body as { messageCode: string; data: Data };
  // The path stands on both sides only so that a failure names the request. Every code that ends
  // in `_OK` passes.
  expect([path, messageCode]).toEqual([path, expect.stringMatching(/_OK$/)]);
  return data;
}

const zone = (name: string, address: number, to = WHOLE_DAY) => ({
  ...newZone(name, {}, [controllers.get(address) ?? 0]),
  timeZones: [{ number: 1, days: 127, from: 0, to, active: true }],
});

/** Somebody who may enter one zone, with a card. Answers the id of the card. */
async function addPerson(fullName: string, number: string, address: number, access: object) {
  const { id } = await ask<{ id: number }>("POST", "/identifier", { number, active: true });
  // `access` carries the kind of access: "ever", or "schedule" with the number of a period that
  // `zone` defines.
  const objectsSettings = [{ id: zones[address], workZone: "no", ...access }];
  const person = newPerson(fullName, {
    personalSettings: { accessType: "entity", objectsSettings },
    identifiers: { exist: [{ id, state: "exist" }], new: [] },
  });
  await ask("POST", "/worker", person);
  return id;
}

const soon = (check: () => unknown, timeout = 10_000) => vi.waitFor(check, { timeout, interval: 100 });
const badge = (card: string, address: number) => site.controller(address).badge(card, "in");

test("a card opens the doors of its owner's zones, and no others, until it is taken back", async () => {
  const card = await addPerson("Anna Berg", ANNA, OFFICE, { access: "ever" });
  await soon(() => expect(badge(ANNA, OFFICE)).toBe("admitted"), 30_000);
  expect(badge(ANNA, YARD)).toBe("unknown");

  // The refusals hold the removal up, so that it can be seen among the pending actions of the
  // controller before it succeeds.
  site.fault("refused", { times: 3 });
  await ask("DELETE", `/identifier/${card}`);
  const actions = `/controller/${controllers.get(OFFICE)}/actions?draw=1&start=0&length=10&search[value]=`;
  await soon(async () => {
    const { data } = await ask<{ data: PendingCardAction[] }>("GET", actions);
    expect(data).toMatchObject([{ identifier: { id: card } }]);
  });
  await soon(() => expect(badge(ANNA, OFFICE)).toBe("unknown"), 30_000);
});

test("a card that was taken back just before the power failed opens nothing after that", async () => {
  const card = await addPerson("Boris Zorn", BORIS, YARD, { access: "ever" });
  await soon(() => expect(badge(BORIS, YARD)).toBe("admitted"));
  await ask("DELETE", `/identifier/${card}`);
  // SIGKILL leaves the process no chance to finish anything. The badge after it proves that the
  // controller still has the card, so the removal must come from what was stored before.
  await server.stop("SIGKILL");
  expect(badge(BORIS, YARD)).toBe("admitted");
  await server.start();
  browser = await server.asRoot();
  await soon(() => expect(badge(BORIS, YARD)).toBe("unknown"), 30_000);
});

test("a card that is switched off while the line is away opens nothing once it is back", async () => {
  const card = await addPerson("Dora Lund", DORA, YARD, { access: "ever" });
  await soon(() => expect(badge(DORA, YARD)).toBe("admitted"));
  await site.offline();
  const doors = () => browser.get("/controllers?draw=1&start=0&length=100");
  // The server must have noticed the loss of all four controllers before the card is switched off,
  // so that the change meets a line known to be dead.
  await expect.poll(doors).toMatchObject({ body: { data: Array(4).fill({ status: "OFFLINE" }) } });
  await ask("PUT", `/identifier/${card}/active`, { active: "DISABLED" });
  expect(badge(DORA, YARD)).toBe("admitted");
  await site.online();
  // A card that is switched off stays known at the door and is denied, while a deleted one is
  // unknown.
  await soon(() => expect(badge(DORA, YARD)).toBe("denied"), 30_000);
});

test("the hours of a zone reach its doors", async () => {
  // Eight bytes of the controller's memory, from 0x78 up to but not including 0x80, as 16 hex
  // digits.
  const periods = () =>
    site.controller(OFFICE).memory(0xa0, 0).subarray(0x78, 0x80).toString("hex").toUpperCase();
  await addPerson("Carl Dorn", CARL, OFFICE, { access: "schedule", activePeriod: 1 });
  await soon(() => expect(badge(CARL, OFFICE)).toBe("admitted"));
  expect(periods()).toBe("7F0000235900009C");
  // The zone keeps its door, but its period now ends after one minute, so the card falls outside
  // its hours.
  await ask("PUT", `/object/${zones[OFFICE]}`, zone("Office", OFFICE, 60_000));
  await soon(() => expect(badge(CARL, OFFICE)).toBe("denied"));
});

test("all cards are written on request, and pages can follow it", async () => {
  await addPerson("Emma Falk", EMMA, OFFICE, { access: "ever" });
  await soon(() => expect(badge(EMMA, OFFICE)).toBe("admitted"));
  // This card is put straight into the controller, past the server. It becomes unknown only if the
  // run clears the memory before it writes, and Emma's card must be back by then.
  site.controller(OFFICE).put("DDDDDD");
  await ask("PUT", "/workersManagment/workers/sync");
  await soon(async () => {
    const all = await ask<SyncStatus[]>("GET", "/controller/all/sync/status");
    expect(all.find(({ id }) => id === controllers.get(OFFICE))).toMatchObject({
      process: {
        syncIdentifiers: {
          status: "DONE",
          map: ["schedule", "preparation", "clear", "write"].map((name) => ({ name, status: "DONE" })),
        },
      },
      lastSync: { mode: "MANUAL", user: "root" },
    });
  }, 30_000);
  expect([badge(EMMA, OFFICE), badge("DDDDDD", OFFICE)]).toEqual(["admitted", "unknown"]);
  const history = `/controller/${controllers.get(OFFICE)}/sync/history`;
  const { data } = await ask<{ data: SyncHistoryRow[] }>("GET", history);
  // The newest entry comes first, so the success stands before the start of the same run.
  expect(data.slice(0, 2).map(({ action, user }) => [action, user])).toEqual([
    ["SUCCESS", "root"],
    ["START", "root"],
  ]);
  const { status, headers, body } = await browser.get(`${history}/export`);
  expect([status, headers.get("content-type")]).toEqual([200, expect.stringContaining("spreadsheetml")]);
  expect(headers.get("content-disposition")).toMatch(/"sync-history-4682-[\d_-]+\.xlsx"$/);
  const workbook = await new ExcelJS.Workbook().xlsx.load(body as never);
  // One row more than the entries, for the titles.
  expect(workbook.worksheets[0]?.rowCount).toBe(data.length + 1);
});
