/*
 * Badges cards at a simulated door and checks that the running server writes them to its journals.
 * The setup starts the simulated site, stores its devices in an empty database and starts the
 * server on it; the tests share these through module variables. Reads go through the logged-in
 * browser and are repeated until the expected rows arrive, since the server has to fetch events
 * from the controller first.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { type Site, startSite } from "../simulator/index.ts";
import { emptyDatabase } from "./support/database.ts";
import { storeDevices } from "./support/devices.ts";
import { type Browser, TestServer } from "./support/server.ts";
import { setUp } from "./support/setUp.ts";

/* Who badges at a door stands in the journals of the running server, whatever happens to it in between. */

const DOOR = 2;
const KNOWN_CARD = "C2448A";

interface Row {
  number: number;
  code: string;
  type: string;
  direction: string;
  time: number;
  controller: { serial: string };
}

let site: Site;
let server: TestServer;
let browser: Browser;
let doorId: number;

setUp(async () => {
  site = await startSite();
  site.controller(DOOR).put(KNOWN_CARD);
  const { engine, drop } = await emptyDatabase("sqlite");
  doorId = (await storeDevices(engine, site)).get(DOOR) ?? 0;
  server = await TestServer.start({ engine });
  browser = await server.asRoot();
  return async () => {
    await server.remove();
    await site.stop();
    await drop();
  };
});

/** A journal, the newest first. */
async function journal(path: string): Promise<Row[]> {
  // Descending time puts the newest row first, which the destructuring and the slice in the tests
  // rely on. At most 100 rows come back.
  const order = "order[0][column]=0&order[0][dir]=desc&columns[0][name]=time";
  const { body } = await browser.get(`${path}?draw=1&start=0&length=100&${order}`);
  return (body as { data: { data: Row[] } }).data.data;
}

function dailyLog(): string {
  const folder = join(server.dataDir, "logs/SystemLog");
  // A folder that doesn't exist yet throws here, which the retry around the caller takes as "not
  // yet".
  const name = readdirSync(folder).find((file) => file.endsWith(".log")) ?? "";
  return readFileSync(join(folder, name), "utf8");
}

const soon = (check: () => Promise<void>, timeout = 3000) => vi.waitFor(check, { timeout, interval: 100 });

test("a card at a door is in both journals within seconds", async () => {
  site.controller(DOOR).badge(KNOWN_CARD, "in");
  // The converter has only just been found.
  await soon(async () => expect(await journal("/controllers/event")).toHaveLength(1), 15_000);

  // This card was never put into the controller, so it is refused, yet the attempt has to be
  // journalled too.
  expect(site.controller(DOOR).badge("1A2B3C", "out")).toBe("unknown");
  await soon(async () => expect(await journal("/controllers/event")).toHaveLength(2));
  const [unknown, known] = await journal("/controllers/event");
  const controller = { serial: "4682" };
  const refused = { type: "EVENT_KEY_NOT_FOUND", direction: "OUTSIDE" };
  expect(unknown).toMatchObject({ number: 0x1a2b3c, ...refused, controller });
  const admitted = { type: "EVENT_KEY_FOUND_DOOR_UNLOCKED", direction: "INSIDE" };
  expect(known).toMatchObject({ number: 0xc2448a, ...admitted, controller });

  // The door's own journal has two rows for a badge where the common one has one: two badges make
  // four rows, with codes padded to twelve digits.
  const raw = await journal(`/controller/${doorId}/events`);
  expect(raw.map(({ code, type }) => [code, type])).toEqual([
    ["0000001A2B3C", "EVENT_KEY_NOT_FOUND"],
    ["0000001A2B3C", "EVENT_KEY_NUMBER"],
    ["000000C2448A", "EVENT_KEY_FOUND_DOOR_UNLOCKED"],
    ["000000C2448A", "EVENT_KEY_NUMBER"],
  ]);
  expect(raw[0]?.time).toBe(raw[1]?.time);

  await soon(
    async () => expect(dailyLog()).toMatch(/PUSH_ACCESS_EVENT_OK .* CODE: \[0000001A2B3C\]/),
    10_000,
  );
});

test("what happened while the server was down is there once, in its order", async () => {
  const before = (await journal("/controllers/event")).length;
  await server.stop();
  const cards = Array.from({ length: 10 }, (_, index) => 0xa000 + index);
  // The simulator runs on without the server, so these ten events wait in the controller.
  for (const card of cards) site.controller(DOOR).badge(card.toString(16), "in");
  await server.start();
  browser = await server.asRoot();
  const numbers = async () => (await journal("/controllers/event")).map(({ number }) => number);
  await soon(async () => expect(await numbers()).toHaveLength(before + 10), 15_000);
  // Newest first, so 0xa009 leads and 0xa000 comes tenth.
  expect((await numbers()).slice(0, 10)).toEqual(cards.toReversed());
});
