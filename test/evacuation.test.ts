/*
 * Starts fires while the line or the controllers misbehave, and checks how soon all doors are open
 * and whether they stay so. Each test opens a site of its own, with its own database and server,
 * and waits until all controllers are polled before it disturbs anything. Whether a door is open
 * is read from the simulated controllers; the server's answers are checked separately where its
 * own count matters. Time limits are met by polling every 20 ms, and loops that sample until a
 * deadline show that no door locks again.
 */
import { setTimeout as delay } from "node:timers/promises";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { mixedControllers, type Site, startSite } from "../simulator/index.ts";
import { openModels } from "../src/models/database/open.ts";
import { emptyDatabase } from "./support/database.ts";
import { storeDevices } from "./support/devices.ts";
import { type Browser, TestServer } from "./support/server.ts";

/* A fire that begins at the worst moment: answers get lost, the line breaks, doors are away. */

/** Every fourth door has no fire mode: it has to be opened again and again. */
async function openSite(count: number, cards = 0, config = {}): Promise<{ site: Site; root: Browser }> {
  const site = await startSite({ controllers: mixedControllers(count) });
  const { engine, drop } = await emptyDatabase("sqlite");
  const ids = await storeDevices(engine, site);
  // Gives every door a pending change for every card, so that the server has long writes to do
  // from the start: 1500 cards at 25 doors are 37,500 rows.
  if (cards > 0) {
    const models = await openModels(engine);
    const numbers = Array.from({ length: cards }, (_, index) => ({
      number: (0xa00000 + index).toString(16).toUpperCase().padStart(12, "0"),
      active: 1,
    }));
    const identifiers = await models.Identifier.table.insertAll(numbers);
    const change = {
      accessType: JSON.stringify({ accessTypeSource: "ever" }),
      statusFlags: JSON.stringify({ delete: false }),
    };
    await models.ControllerAction.table.insertAll(
      [...ids.values()].flatMap((controllerId) =>
        identifiers.map(({ id: identifierId }) => ({ ...change, controllerId, identifierId })),
      ),
    );
    await models.connection.close();
  }
  const server = await TestServer.start({ engine, config });
  // Registered for the running test, so a site lives as long as the test that opened it. The
  // server is removed before the site, and the database is dropped last.
  onTestFinished(async () => {
    await server.remove();
    await site.stop();
    expect(site.complaints).toEqual([]);
    await drop();
  });
  const root = await server.asRoot();
  // A fire before this point would test the start of the server rather than the disturbance that
  // the test is about.
  await within(30_000, async () => expect(await statuses(root)).toEqual(Array(count).fill("ONLINE")));
  return { site, root };
}

async function statuses(root: Browser): Promise<string[]> {
  const { body } = await root.get("/controllers?draw=1&start=0&length=200");
  return (body as { data: { status: string }[] }).data.map(({ status }) => status);
}

const within = (timeout: number, check: () => unknown) => vi.waitFor(check, { timeout, interval: 20 });

/**
 * Addresses of doors that nobody can pass: neither evacuated nor with a released lock. The second
 * part counts for doors without a fire mode, which are open only while their lock is released.
 */
const locked = (site: Site) =>
  site.controllers
    .filter(({ status }) => !status.evacuation && !status.lockReleased)
    .map(({ address }) => address);

const OK = { status: 200 };

async function begin(root: Browser): Promise<void> {
  expect(await root.send("POST", "/mode", { mode: "FIRE" })).toMatchObject(OK);
}

/** Waits until the server asks a controller that doesn't answer. */
async function missRequest(site: Site, address: number, command?: number): Promise<void> {
  // The controller stays silent on return; bringing it back is up to the caller.
  site.controller(address).offline("silent");
  // Older requests don't count: the one that is missed has to come after the silence began.
  const before = site.requests.length;
  const isAsked = () =>
    site.requests
      .slice(before)
      .some((request) => request.address === address && (command ?? request.command) === request.command);
  await within(10_000, () => expect(isAsked()).toBe(true));
}

describe("a fire opens every door within 5 s", () => {
  test("also one that has just missed a poll, and holds them open", async () => {
    const { site, root } = await openSite(12);
    await missRequest(site, 5);
    await begin(root);
    // Back right after the fire has begun, so the five seconds include the server's recovery from
    // the missed answer.
    site.controller(5).online();
    await within(5000, () => expect(locked(site)).toEqual([]));
    // A single look could fall between two openings. Sampling every 20 ms for 8 s catches a door
    // that locks even briefly.
    for (const end = Date.now() + 8000; Date.now() < end; await delay(20)) expect(locked(site)).toEqual([]);
  });

  test("also two that have just changed places, and holds them open", async () => {
    const { site, root } = await openSite(12);
    const [one, other] = [site.controller(2), site.controller(4)];
    // The right side is evaluated first, so the two addresses are exchanged without a helper
    // variable.
    [one.address, other.address] = [other.address, one.address];
    await begin(root);
    await within(5000, () => expect(locked(site)).toEqual([]));
    for (const end = Date.now() + 12_000; Date.now() < end; await delay(20)) expect(locked(site)).toEqual([]);
  });

  test("also one whose passport got lost when the line opened", async () => {
    const { site, root } = await openSite(12);
    await site.offline();
    // Not awaited yet: the call runs up to its first wait, so the controller is silent before the
    // line returns. Awaiting it here would time out, as no request comes while the site is off
    // line.
    const passport = missRequest(site, 5, 0x20);
    await site.online();
    await passport;
    await begin(root);
    site.controller(5).online();
    await within(5000, () => expect(locked(site)).toEqual([]));
  });

  test("also when the line breaks before its fire input is heard, and breaks again", async () => {
    const { site } = await openSite(12);
    // Nobody sets the mode in this test. The server can learn of the fire only from the input,
    // over a line that is dropped twice.
    site.fault("drop", { times: 2 });
    site.controller(2).fire(true);
    await within(5000, () => expect(locked(site)).toEqual([]));
  });

  test("and holds them open also when one falls silent before the lap ends in which the fire has begun", async () => {
    const { site, root } = await openSite(24);
    // Address 2 is the first door, so the fire begins at the start of a lap, and 25, the last of
    // the 24, can fall silent before that lap is over.
    await within(10_000, () => expect(site.requests.at(-1)?.address).toBe(2));
    await begin(root);
    await within(5000, () => expect(locked(site)).toEqual([]));
    site.controller(25).offline("silent");
    for (const end = Date.now() + 5000; Date.now() < end; await delay(20)) expect(locked(site)).toEqual([]);
  });

  test("also on a slow line, where none is taken for faulty", async () => {
    const { site, root } = await openSite(4);
    site.slowDown(450);
    await begin(root);
    await within(5000, () => expect(locked(site)).toEqual([]));
    const mode = { body: { data: { stillLocked: 0 } } };
    // Both have to hold in the same attempt: no controller shows an error, and the server itself
    // counts no locked door.
    await within(20_000, async () => {
      expect(await statuses(root)).not.toContain("ERROR");
      expect(await root.get("/mode")).toMatchObject(mode);
    });
  });
});

test("a fire input is heard, and all are open within 15 s, though half of the bus has just fallen silent", async () => {
  const { site } = await openSite(32);
  site.slowDown(20);
  // The even addresses from 2 to 32, sixteen doors. The one with the fire, 33, is odd and can
  // still be heard.
  const silent = site.controllers.filter(({ address }) => address % 2 === 0);
  for (const one of silent) one.offline("silent");
  site.controller(33).fire(true);
  // Absent doors can't be told to open, so they are left out of the limit.
  const reachable = () => locked(site).filter((address) => !site.controller(address).absence);
  await within(15_000, () => expect(reachable()).toEqual([]));
});

test("what is switched on in a fire opens, and nothing is switched off", async () => {
  const { site, root } = await openSite(4);
  // The path takes the id, not the address: the door with id 2 has address 3, which is the one
  // that stays locked below.
  const switchDoor = (state: 0 | 1) => root.send("PUT", `/controller/2/state/${state}`);
  const switchConverter = (state: string) => root.send("POST", "/converter/1/state", { state });
  expect([await switchDoor(0), await switchConverter("DISACTIVE")]).toMatchObject([OK, OK]);
  await begin(root);
  expect(await switchConverter("ACTIVE")).toMatchObject(OK);
  // The converter is active again, but the door that was switched off on its own isn't opened
  // until it is switched on too.
  await within(5000, () => expect(locked(site)).toEqual([3]));
  expect(await switchDoor(1)).toMatchObject(OK);
  await within(5000, () => expect(locked(site)).toEqual([]));
  const refused = { status: 423, body: { messageCode: "FIRE_MODE_CONTROL_LOCKED" } };
  expect([await switchDoor(0), await switchConverter("DISACTIVE")]).toMatchObject([refused, refused]);
});

test("doors that lose their power in a fire count as locked until they are back", async () => {
  const { site, root } = await openSite(4);
  // Waits for the server's own count of doors that it can't confirm as open, and checks that the
  // fire is still on.
  const unconfirmed = (stillLocked: number) =>
    within(20_000, async () =>
      expect(await root.get("/mode")).toMatchObject({ body: { data: { mode: "FIRE", stillLocked } } }),
    );
  await begin(root);
  await unconfirmed(0);
  await site.offline();
  // The restart happens while the line is down, so the server can't see it. It has to count all
  // four as locked until they answer again.
  for (const door of site.controllers) door.restart();
  await unconfirmed(4);
  await site.online();
  await unconfirmed(0);
  // The count of the server and the state of the doors have to agree.
  expect(locked(site)).toEqual([]);
});

test("doors that were silent hear of a fire soon after they are back", async () => {
  const { site, root } = await openSite(32, 0, { TCP_CLIENT_WRITE_TIME_OUT: 200 });
  const silent = site.controllers.slice(2);
  for (const one of silent) one.offline("silent");
  // The server has to have given them up before the fire begins; otherwise they would still be
  // polled as usual.
  await within(50_000, async () =>
    expect((await statuses(root)).filter((status) => status === "OFFLINE")).toHaveLength(silent.length),
  );
  await begin(root);
  // One door returns while 29 are still silent, so the server must not lose too much time on those
  // before it asks this one.
  site.controller(33).online();
  await within(40_000, () => expect(locked(site)).not.toContain(33));
  for (const one of silent) one.online();
  await within(60_000, () => expect(locked(site)).toEqual([]));
}, 150_000);

test("a fire input is heard within 10 s while changed cards go to 25 doors and answers get lost", async () => {
  const cards = 1500;
  const { site } = await openSite(25, cards);
  // Makes a check that the last four requests are all of one kind, so a single stray request isn't
  // taken for a phase of the work.
  const lastAre = (isOne: (operation?: number, place?: string) => boolean) => () => {
    const last = site.requests.slice(-4);
    expect(last.every(({ operation, payload }) => isOne(operation, payload?.toString("hex")))).toBe(true);
  };
  const isWriting = lastAre((operation) => operation === 3);
  const isReadingJournals = lastAre((_, place) => place === "00d00a0008");
  await within(20_000, isWriting);
  // Waiting for journals and then for writing again puts the fire into a later round of writing,
  // with six answers lost on the way.
  await within(20_000, isReadingJournals);
  site.fault("silent", { times: 6 });
  await within(60_000, isWriting);
  site.controller(2).fire(true);
  await within(10_000, () => expect(locked(site)).toEqual([]));
  // At least one door still lacks cards, so the fire was heard during the writing and not after
  // it.
  expect(site.controllers.some((one) => one.cards().length < cards)).toBe(true);
});
