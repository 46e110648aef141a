/*
 * Tries whether the server finds the last place of a person when doors are read late and in the
 * wrong order. Two simulated sites have one door each, the gate to "Yard" and the hall to "Hall".
 * A test takes both offline, passes a card at them, and brings them back one by one. The sites,
 * the server and the shift of the clocks are shared through variables of the module, while each
 * test uses a card of its own.
 */
import { expect, test, vi } from "vitest";
import { mixedControllers, type Site, startSite } from "../simulator/index.ts";
import { emptyDatabase } from "./support/database.ts";
import { storeDevices } from "./support/devices.ts";
import { newPerson, newZone } from "./support/places.ts";
import { type Browser, TestServer } from "./support/server.ts";
import { setUp } from "./support/setUp.ts";

/* In a fire people are looked for where they were seen last. */

const CARDS = ["A00001", "A00002", "A00003", "A00004", "A00005"];

/**
 * The number is the card as an integer: "A00001" is read as hexadecimal and gives 10,485,761.
 */
interface Place {
  number: number;
  entityName?: string;
}

let gate: Site;
let hall: Site;
let server: TestServer;
let root: Browser;
/** How far the clocks of the doors are behind while nobody reads them: so long ago somebody has passed then. */
let past = 0;

/**
 * Each site is started with a single controller, so the first is the door.
 */
const doorOf = ({ controllers: [door] }: Site) => door as NonNullable<typeof door>;
const soon = (check: () => unknown) => vi.waitFor(check, { timeout: 30_000, interval: 100 });

setUp(async () => {
  const { engine, drop } = await emptyDatabase("sqlite");
  // Clocks are set right when they are off by more than 10 s.
  const start = async (serial: number, clockLead: number) => {
    const site = await startSite({
      serial,
      controllers: mixedControllers(1, serial),
      // Reads the shift at each call, so that setting it moves the clocks of running doors. The
      // leads of +4 and -4 s stay below the limit and reverse the stamps: passages 60 s and 55 s
      // ago are stamped 56 s ago at the gate and 59 s ago at the hall.
      now: () => Date.now() - past + clockLead,
    });
    return { site, ids: [...(await storeDevices(engine, site)).values()] };
  };
  const [first, second] = [await start(216, 4000), await start(217, -4000)];
  [gate, hall] = [first.site, second.site];
  server = await TestServer.start({ engine });
  root = await server.asRoot();
  await root.send("POST", "/object", newZone("Yard", {}, first.ids));
  await root.send("POST", "/object", newZone("Hall", {}, second.ids));
  for (const number of CARDS) {
    const { body } = await root.send("POST", "/identifier", { number, active: true });
    const { id } = (body as { data: { id: number } }).data;
    const personalSettings = { accessType: "allow", workZone: "yes", access: "ever" };
    const identifiers = { exist: [{ id, state: "exist" }], new: [] };
    await root.send("POST", "/worker", newPerson(`Owner of ${number}`, { personalSettings, identifiers }));
  }
  // A door admits a card once it has it, so no test may begin before all five are in both doors.
  await soon(() => {
    for (const site of [gate, hall]) expect(doorOf(site).cards()).toHaveLength(CARDS.length);
  });
  // The complaints are checked last, so that a failure there leaves neither processes nor the
  // database behind.
  return async () => {
    await server.remove();
    await Promise.all([gate, hall].map((site) => site.stop()));
    await drop();
    expect([gate, hall].flatMap(({ complaints }) => complaints)).toEqual([]);
  };
});

/** In which zone the owner of a card was seen last. */
async function zoneOf(card: string): Promise<string | undefined> {
  const { data } = (await root.get("/accessGateway/map")).body as { data: Place[] };
  return data.find(({ number }) => number === Number.parseInt(card, 16))?.entityName;
}

/**
 * The total is what counts; a page of one row keeps the reply short.
 */
async function countPassages(): Promise<number> {
  const { body } = await root.get("/controllers/event?draw=1&start=0&length=1");
  return (body as { data: { recordsFiltered: number } }).data.recordsFiltered;
}

async function readPassage(site: Site): Promise<void> {
  // Counted before the door comes online. Counted later, a passage that was read at once would be
  // missed, and the wait would run out.
  const before = await countPassages();
  await site.online();
  await soon(async () => expect(await countPassages()).toBeGreaterThan(before));
}

test.each([
  { card: "A00001", ago: 60_000, isGateFirst: true },
  { card: "A00002", ago: 60_000, isGateFirst: false },
  { card: "A00003", ago: 10_000, isGateFirst: true },
  { card: "A00004", ago: 10_000, isGateFirst: false, isRestarted: true },
])("who passes two doors that nobody reads stands behind the second one: %o", async (passage) => {
  const { card, ago, isGateFirst, isRestarted } = passage;
  // Offline, the doors keep their passages until the test lets them be read.
  await Promise.all([gate.offline(), hall.offline()]);
  past = ago;
  expect(doorOf(gate).badge(card, "in")).toBe("admitted");
  past = ago - 5000;
  expect(doorOf(hall).badge(card, "in")).toBe("admitted");
  // Set back before anybody reads the doors. With a shift of a minute their clocks would be off by
  // more than 10 s and be set right.
  past = 0;

  await readPassage(isGateFirst ? gate : hall);
  if (isRestarted) {
    // A killed process can't save anything on its way out, so what is needed to order the passages
    // must be stored by then. The new process gets a new login.
    await server.stop("SIGKILL");
    await server.start();
    root = await server.asRoot();
  }
  await readPassage(isGateFirst ? hall : gate);
  await soon(async () => expect(await zoneOf(card)).toBe("Hall"));
});

test("who passes a door whose clock has begun anew stands behind it", async () => {
  await Promise.all([gate.offline(), hall.offline()]);
  past = 5000;
  expect(doorOf(gate).badge("A00005", "in")).toBe("admitted");
  past = 0;
  await readPassage(gate);

  // Midnight on 1 June.
  doorOf(hall).memory(0xd0, 0).set([0, 0, 0, 4, 1, 6, 0]);
  // The stamp of this passage no longer fits the one at the gate, though it is the later of the
  // two. Both doors are read in their true order here.
  expect(doorOf(hall).badge("A00005", "in")).toBe("admitted");
  await readPassage(hall);
  await soon(async () => expect(await zoneOf("A00005")).toBe("Hall"));
});
