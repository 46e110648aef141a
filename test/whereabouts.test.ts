import { beforeAll, expect, test, vi } from "vitest";
import { mixedControllers, type Site, startSite } from "../simulator/index.ts";
import { emptyDatabase } from "./support/database.ts";
import { storeDevices } from "./support/devices.ts";
import { newPerson, newZone } from "./support/places.ts";
import { type Browser, TestServer } from "./support/server.ts";

/* In a fire people are looked for where they were seen last. */

const cards = ["A00001", "A00002", "A00003", "A00004"] as const;

let gate: Site;
let hall: Site;
let server: TestServer;
let root: Browser;
/** How far the clocks of the doors are behind while nobody reads them: so long ago somebody has passed then. */
let past = 0;

const doorOf = ({ controllers: [door] }: Site) => door as NonNullable<typeof door>;
const soon = (check: () => unknown) => vi.waitFor(check, { timeout: 30_000, interval: 100 });

beforeAll(async () => {
  const { engine, drop } = await emptyDatabase("sqlite");
  const start = async (serial: number) => {
    const site = await startSite({
      serial,
      controllers: mixedControllers(1, serial),
      now: () => Date.now() - past,
    });
    return { site, ids: [...(await storeDevices(engine, site)).values()] };
  };
  const [first, second] = [await start(216), await start(217)];
  [gate, hall] = [first.site, second.site];
  server = await TestServer.start({ engine });
  root = await server.asRoot();
  await root.send("POST", "/object", newZone("Yard", {}, first.ids));
  await root.send("POST", "/object", newZone("Hall", {}, second.ids));
  for (const number of cards) {
    const { body } = await root.send("POST", "/identifier", { number, active: true });
    const { id } = (body as { data: { id: number } }).data;
    const personalSettings = { accessType: "allow", workZone: "yes", access: "ever" };
    const identifiers = { exist: [{ id, state: "exist" }], new: [] };
    await root.send("POST", "/worker", newPerson(`Owner of ${number}`, { personalSettings, identifiers }));
  }
  await soon(() => expect([gate, hall].map((site) => doorOf(site).cards().length)).toEqual([4, 4]));
  return async () => {
    await server.remove();
    await Promise.all([gate, hall].map((site) => site.stop()));
    await drop();
    expect([gate, hall].flatMap(({ complaints }) => complaints)).toEqual([]);
  };
});

async function zones(): Promise<(string | undefined)[]> {
  const { data } = (await root.get("/accessGateway/map")).body as { data: { entityName?: string }[] };
  return data.map(({ entityName }) => entityName);
}

test("who passes two doors while nobody reads them stands behind the second one, whichever is read first", async () => {
  let passages = 0;
  const readPassage = async (site: Site) => {
    await site.online();
    passages++;
    await soon(async () => {
      const { body } = await root.get("/controllers/event?draw=1&start=0&length=1");
      expect(body).toMatchObject({ data: { recordsFiltered: passages } });
    });
  };
  const cases = [
    { seconds: 60, order: [gate, hall] },
    { seconds: 60, order: [hall, gate] },
    { seconds: 10, order: [gate, hall] },
    { seconds: 10, order: [hall, gate], isRestarted: true },
  ] as const;
  for (const [place, { seconds, order, isRestarted }] of cases.entries()) {
    await Promise.all([gate.offline(), hall.offline()]);
    past = seconds * 1000;
    expect(doorOf(gate).badge(cards[place], "in")).toBe("admitted");
    past -= 5000;
    expect(doorOf(hall).badge(cards[place], "in")).toBe("admitted");
    past = 0;

    await readPassage(order[0]);
    if (isRestarted) {
      await server.stop("SIGKILL");
      await server.start();
      root = await server.asRoot();
    }
    await readPassage(order[1]);
    await soon(async () => expect(await zones()).toEqual(Array(place + 1).fill("Hall")));
  }
}, 180_000);
