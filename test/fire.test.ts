/*
 * Runs a server against a simulated site of four doors and checks evacuations from two sides: the
 * status of the doors themselves and the answers of the server. One group of tests kills the
 * server around a fire, the other takes its database away during one, and a single test starts it
 * on records under an older version. Devices are stored before the server starts, and serve() ties
 * the end of everything to the test. The checks poll through within(). Tests of a group run side
 * by side and share one variable, past, which earlier() changes and restores without a pause.
 */
import { setTimeout as delay } from "node:timers/promises";
import { describe, expect, test, vi } from "vitest";
import { type Controller, type Site, startSite } from "../simulator/index.ts";
import type { Engine } from "../src/models/database/connection.ts";
import { openModels } from "../src/models/database/open.ts";
import { sqlite3 } from "../src/utils/sqlite3.ts";
import { emptyDatabase } from "./support/database.ts";
import { DatabaseLine } from "./support/databaseLine.ts";
import { storeDevices } from "./support/devices.ts";
import { type Browser, TestServer } from "./support/server.ts";

/**
 * The address of the door whose fire input closes in the database tests. The map from storeDevices
 * has its id under the same number.
 */
const DOOR = 2;

/** It locks by itself a few seconds after each command. */
const WITHOUT_FIRE_MODE = 4;

/**
 * Concurrent tests have to take this hook from their own context, since Vitest can't tell which of
 * them calls a global one. So it is handed down as a parameter.
 */
type OnTestFinished = (finish: () => Promise<void>) => void;

/** A database that leaves the server alone, and comes back when the returned function is called. */
interface Outage {
  /**
   * What the server connects with. For PostgreSQL it carries the port of the line in between, not
   * that of the database.
   */
  engine: Engine;
  /**
   * Resolves once the outage has begun, and the function it gives ends it. The devices have to be
   * stored and the server has to be up before this is called.
   */
  begin(): Promise<() => void>;
  drop(): Promise<void>;
}

/**
 * Puts a line between the server and PostgreSQL, so that the database itself goes on running while
 * its clients lose it.
 */
async function postgresThatIs(state: "away" | "hanging"): Promise<Outage> {
  const { engine, drop } = await emptyDatabase("postgres");
  // Narrows the type as well: the port is read from the engine below.
  if (engine.dialect !== "postgres") throw new Error("This needs PostgreSQL.");
  const line = await DatabaseLine.to(engine.port);
  return {
    engine: { ...engine, port: line.port },
    async begin() {
      line.set(state);
      return () => line.set("open");
    },
    async drop() {
      line.close();
      await drop();
    },
  };
}

/**
 * A second connection holds the write lock of the same file, so that writes of the server have to
 * wait or fail until it commits.
 */
async function busySqlite(): Promise<Outage> {
  const { engine, drop } = await emptyDatabase("sqlite");
  if (engine.dialect !== "sqlite") throw new Error("This needs SQLite.");
  return {
    engine,
    async begin() {
      // A connection of its own, as a transaction belongs to the connection that began it.
      const writer = new sqlite3.Database(engine.storage);
      // IMMEDIATE takes the write lock at once, where a plain BEGIN would wait for the first
      // write. The timeout gives a write of the server that is under way up to 10 seconds to
      // finish, instead of failing with a busy database.
      await new Promise<void>((resolve, reject) =>
        writer.exec("PRAGMA busy_timeout = 10000; BEGIN IMMEDIATE", (error) =>
          error ? reject(error) : resolve(),
        ),
      );
      // Nothing was written, so the commit just releases the lock. The caller isn't told when that
      // has happened and has to poll for the effects.
      return () => writer.exec("COMMIT", () => writer.close());
    },
    drop,
  };
}

/** Starts a server for the doors of a site. All three end with the test. */
async function serve(
  site: Site,
  { engine, drop }: Pick<Outage, "engine" | "drop">,
  onTestFinished: OnTestFinished,
): Promise<TestServer> {
  const server = await TestServer.start({ engine });
  // The order matters: the server uses both the site and the database, so it ends before them.
  onTestFinished(async () => {
    await server.remove();
    await site.stop();
    await drop();
  });
  return server;
}

// Each test has its own site, database and server, so they can overlap. The long timeout leaves
// room for kills, new starts and several waits of up to 20 seconds.
describe.concurrent("a server that is killed", { timeout: 120_000 }, () => {
  /** Three of the four doors stay in evacuation until they are told of its end. */
  async function prepare(onTestFinished: OnTestFinished) {
    // Read anew at each call, so that a change of past shows in the next record of a door.
    const site = await startSite({ now: () => Date.now() - past });
    const { engine, drop } = await emptyDatabase("sqlite");
    const ids = await storeDevices(engine, site);
    const server = await serve(site, { engine, drop }, onTestFinished);
    // Compares the whole list in the order of the site: evacuated(2) fails while door 3 is still
    // in evacuation, and evacuated() demands that none is. Door 4 isn't expected in it even in a
    // fire, so isHeldOpen looks at that one.
    const evacuated = (...addresses: number[]) =>
      within(20_000, () => {
        const open = site.controllers.filter(({ status }) => status.evacuation);
        expect(open.map(({ address }) => address)).toEqual(addresses);
      });
    // Waits until the four doors have the given status, so that a test goes on from a known state.
    // After a new start it gives a new login.
    const logIn = async (status = "ONLINE") => {
      const root = await server.asRoot();
      await within(20_000, async () => expect(await statuses(root)).toEqual(Array(4).fill(status)));
      return root;
    };
    const restart = async () => {
      // SIGKILL can't be caught, so the server can't save anything on its way out. What it knows
      // afterwards was stored before or comes from the doors.
      await server.stop("SIGKILL");
      await server.start();
    };
    // First waits for the lock to be released, then looks at it every 20 ms for 8 seconds. That is
    // longer than one command lasts, so a server that didn't repeat it would be found out.
    const isHeldOpen = async () => {
      const door = site.controller(WITHOUT_FIRE_MODE);
      await within(20_000, () => expect(door.status.lockReleased).toBe(true));
      for (const end = Date.now() + 8000; Date.now() < end; await delay(20))
        expect(door.status.lockReleased).toBe(true);
    };
    return { site, server, ids, evacuated, isHeldOpen, logIn, restart };
  }

  // Part of the answer to /mode after a fire has lost its mode but not its doors. Other fields,
  // such as updatedAt, aren't compared.
  const left = (stillEvacuated: number) => ({ body: { data: { mode: "NORMAL", stillEvacuated } } });

  test("in a fire tells how many doors it has left open, and can lock them", async ({ onTestFinished }) => {
    const { site, ids, evacuated, isHeldOpen, logIn, restart } = await prepare(onTestFinished);
    const first = await logIn();
    // The input of one door opens the others too: 2, 3 and 5 go into evacuation.
    site.controller(2).fire(true);
    await evacuated(2, 3, 5);
    // A fire that isn't in the journal yet would raise another alarm.
    await within(10_000, async () => {
      const { body } = await first.get(`/controller/${ids.get(2)}/events?draw=1&start=0&length=10`);
      expect(body).toMatchObject({ data: { recordsTotal: 1 } });
    });

    await restart();
    // The mode is NORMAL again after the kill, yet three doors count as left open: 3, 4 and 5.
    // Door 2 is left out of the number because of its own input.
    const second = await logIn();
    // The one with the closed fire input stays open in any case.
    await within(10_000, async () => expect(await second.get("/mode")).toMatchObject(left(3)));
    // The one that has to be opened again and again doesn't wait for one that has fallen silent.
    site.controller(5).offline("silent");
    await isHeldOpen();
    site.controller(5).online();
    await evacuated(2, 3, 5);
    // Out of the system, or switched off, they wouldn't be told of, and nobody would lock them.
    const door = ids.get(3);
    // Four ways to lose sight of a door: switching it off, deleting it, and the same two for its
    // line. Each has to answer 423 while doors are left open.
    const removals = [
      await second.send("PUT", `/controller/${door}/state/DISACTIVE`),
      await second.send("DELETE", `/converter/1/controller/${door}`),
      await second.send("POST", "/converter/1/state", { state: "DISACTIVE" }),
      await second.send("DELETE", "/converter/1"),
    ];
    expect(removals.map(({ status }) => status)).toEqual([423, 423, 423, 423]);
    // Whoever is about to lock them doesn't know yet that another fire has begun.
    const end = async () => {
      // The time of the last change goes back with the request, so that the server can tell
      // whether the sender has seen the current state.
      const { updatedAt } = ((await second.get("/mode")).body as { data: { updatedAt: number } }).data;
      return { mode: "NORMAL", updatedAt };
    };
    // Taken before the new fire and sent after it, so its updatedAt is outdated and the request
    // gets 423. The same request with a fresh value gets 200.
    const late = await end();
    expect(await second.send("POST", "/mode", { mode: "FIRE" })).toMatchObject({ status: 200 });
    expect(await second.send("POST", "/mode", late)).toMatchObject({ status: 423 });
    expect(await second.send("POST", "/mode", await end())).toMatchObject({ status: 200 });
    // Door 2 stays in evacuation as its input is still closed, and the number left open is 0 all
    // the same.
    await evacuated(2);
    await within(10_000, async () => expect(await second.get("/mode")).toMatchObject(left(0)));
    site.controller(2).fire(false);
    await evacuated();
    // The same request was refused with 423 above. Now no door is left open, and it goes through.
    expect(await second.send("DELETE", "/converter/1")).toMatchObject({ status: 200 });
  });

  test("hears of a fire that has begun behind a lost line minutes ago", async ({ onTestFinished }) => {
    const { site, ids, evacuated, logIn, restart } = await prepare(onTestFinished);
    // Brings the server up to date with the journal of door 2, so that the record of the fire is
    // one it hasn't seen.
    await listen(await logIn(), site.controller(2), ids.get(2));
    // The line has to be gone before the input closes, or the running server would hear of the
    // fire before it is killed.
    await site.offline();
    closeEarlier(site.controller(2));
    await restart();
    await site.online();
    await evacuated(2, 3, 5);
  });

  test("in a fire opens the doors that were switched off or out of reach when it began", async ({
    onTestFinished,
  }) => {
    const { site, server, ids, evacuated, logIn, restart } = await prepare(onTestFinished);
    let root = await logIn();
    // With /0 behind it this switches door 3 off, with /1 on.
    const lobby = `/controller/${ids.get(3)}/state`;
    expect(await root.send("PUT", `${lobby}/0`)).toMatchObject({ status: 200 });
    await site.offline();
    expect(await root.send("POST", "/mode", { mode: "FIRE" })).toMatchObject({ status: 200 });

    // The kill follows right after the 200, so the server has to know of the fire from what it had
    // kept by then. Doors 2 and 5 open as soon as they are reached, and door 3 has to wait until
    // it is switched on.
    await restart();
    await site.online();
    await evacuated(2, 5);
    // A plain login, since logIn would wait for four doors that are ONLINE while door 3 is
    // switched off.
    root = await server.asRoot();
    expect(await root.send("PUT", `${lobby}/1`)).toMatchObject({ status: 200 });
    await evacuated(2, 3, 5);
  });

  test("takes no closed fire input for a new fire that was ended, or that an added door tells of", async ({
    onTestFinished,
  }) => {
    const { site, ids, evacuated, logIn, restart } = await prepare(onTestFinished);
    const [gate, lobby] = [site.controller(2), site.controller(3)];
    let root = await logIn();
    gate.fire(true);
    await evacuated(2, 3, 5);
    // Ends the fire while the input of door 2 is still closed. That door stays open, and its input
    // must not count as a new fire later.
    await root.send("POST", "/mode", { mode: "NORMAL" });
    await evacuated(2);

    // A door that was found on the line but isn't in the system. Its row is sent back as it is to
    // add it.
    const newcomer = async () => (await controllers(root)).find(({ inSystem }) => !inSystem);
    await root.send("DELETE", `/converter/1/controller/${ids.get(3)}`);
    // Closed while the door is out of the system, and dated three minutes back, so the fire is
    // older than its return.
    closeEarlier(lobby);
    // Whoever is on a bus is looked for when its line opens.
    await site.offline();
    await site.online();
    await within(20_000, async () => expect(await newcomer()).toBeDefined());
    const { body } = await root.send("POST", "/converter/1/controller", await newcomer());
    // The door has a new id now, and the one in ids no longer finds its journal.
    const { id } = (body as { data: { id: number } }).data;
    await listen(root, lobby, id);
    // Two rounds: after a kill alone, and after a kill with the doors having been restarted too.
    for (const hasPowerFailed of [false, true]) {
      if (hasPowerFailed) for (const one of site.controllers) one.restart();
      await restart();
      root = await logIn();
      // Both journals have to be looked through first, or the check below could pass before the
      // server has seen the old records.
      await Promise.all([listen(root, gate, ids.get(2)), listen(root, lobby, id)]);
      // Just the two doors with closed inputs. Door 5 among them would mean that a new fire was
      // raised.
      await evacuated(2, 3);
    }
  });

  test("takes no test of a fire input for a fire once its door is switched on, but what begins after that", async ({
    onTestFinished,
  }) => {
    const { site, ids, evacuated, logIn, restart } = await prepare(onTestFinished);
    const gate = site.controller(2);
    let root = await logIn();
    const switchGate = async (state: 0 | 1) =>
      expect(await root.send("PUT", `/controller/${ids.get(2)}/state/${state}`)).toMatchObject({
        status: 200,
      });
    // The second round kills the server after the door is switched on, so that it also has to
    // remember from when on records count.
    for (const isKilled of [false, true]) {
      await switchGate(0);
      // A test of five seconds: the input closes 10 seconds ago and opens 5 seconds ago, both
      // before the door is switched on.
      earlier(10_000, () => gate.fire(true));
      earlier(5000, () => gate.fire(false));
      await switchGate(1);
      if (isKilled) {
        await restart();
        root = await logIn();
      }
      await listen(root, gate, ids.get(2));
      expect(await root.get("/mode")).toMatchObject(left(0));
    }
    await switchGate(0);
    await switchGate(1);
    // Closed after the door is switched on, and with the present time, so this one is a fire.
    gate.fire(true);
    await evacuated(2, 3, 5);
  });

  test("takes a closed fire input for a fire once its line is switched on, but no test that is over", async ({
    onTestFinished,
  }) => {
    const { site, ids, evacuated, logIn } = await prepare(onTestFinished);
    const gate = site.controller(2);
    const root = await logIn();
    const switchLine = async (state: string) =>
      expect(await root.send("POST", "/converter/1/state", { state })).toMatchObject({ status: 200 });
    await listen(root, gate, ids.get(2));
    await switchLine("DISACTIVE");
    // Closed 10 seconds ago and opened 5 seconds ago, while the line is off: over before the
    // server can read of it.
    earlier(10_000, () => gate.fire(true));
    earlier(5000, () => gate.fire(false));
    await switchLine("ACTIVE");
    await listen(root, gate, ids.get(2));
    expect(await root.get("/mode")).toMatchObject(left(0));
    await switchLine("DISACTIVE");
    // The same beginning without an end. The input is still closed when the line is switched on,
    // and that makes it a fire, although it closed before.
    earlier(10_000, () => gate.fire(true));
    await switchLine("ACTIVE");
    await evacuated(2, 3, 5);
  });

  test("in a fire remembers doors that are deleted with their line and added again", async ({
    onTestFinished,
  }) => {
    const { site, evacuated, isHeldOpen, logIn, restart } = await prepare(onTestFinished);
    const first = await logIn();
    await first.send("POST", "/mode", { mode: "FIRE" });
    await evacuated(2, 3, 5);
    await site.offline();

    await restart();
    const second = await logIn("OFFLINE");
    // Four this time, as the fire came from the switch and no input is closed.
    expect(await second.get("/mode")).toMatchObject(left(4));
    // In the first test this got 423. Here the line is offline, and the server lets it go, so the
    // serial numbers of the doors have to be found in the log.
    expect(await second.send("DELETE", "/converter/1")).toMatchObject({ status: 200 });
    const serials = site.controllers.map(({ serial }) => `S/N ${serial}`).join(", ");
    const told = "/syslog?draw=1&start=0&length=5&search[value]=DOORS_LEFT_OPEN";
    await within(5000, async () =>
      expect(await second.get(told)).toMatchObject({
        body: { data: { data: [{ message: expect.stringContaining(`[${serials}]`) }] } },
      }),
    );

    await site.online();
    const line = { type: "TCP", address: "127.0.0.1", port: site.port };
    const added = await second.send("POST", "/converter", { info: {}, line });
    const { id } = (added.body as { data: { id: number } }).data;
    // The doors count as left open before they are added again, so they are known by something
    // that outlives their rows.
    await within(20_000, async () => expect(await second.get("/mode")).toMatchObject(left(4)));
    for (const row of await controllers(second))
      expect(await second.send("POST", `/converter/${id}/controller`, row)).toMatchObject({ status: 200 });
    // Their wing loses its power, so that they forget it themselves.
    await site.offline();
    for (const door of site.controllers) door.restart();
    await restart();
    await site.online();
    // The doors were restarted and can't have kept this themselves, so the server has to open them
    // again.
    await evacuated(2, 3, 5);
    await isHeldOpen();
    const third = await logIn();
    expect(await third.get("/mode")).toMatchObject(left(4));
    await third.send("POST", "/mode", { mode: "NORMAL" });
    await evacuated();
    await within(10_000, async () => expect(await third.get("/mode")).toMatchObject(left(0)));
  });

  test("right after the end of a fire still brings that to every door", async ({ onTestFinished }) => {
    const { site, evacuated, logIn, restart } = await prepare(onTestFinished);
    const first = await logIn();
    await first.send("POST", "/mode", { mode: "FIRE" });
    await evacuated(2, 3, 5);
    await site.offline();
    // Accepted although no door can be reached. The kill follows at once, so the end has to be
    // kept for the doors until their line is back.
    expect(await first.send("POST", "/mode", { mode: "NORMAL" })).toMatchObject({ status: 200 });

    await restart();
    await site.online();
    await evacuated();
    const second = await logIn();
    await within(10_000, async () => expect(await second.get("/mode")).toMatchObject(left(0)));
  });
});

test("the update of a version that has forgotten an evacuation opens no door", async ({ onTestFinished }) => {
  const site = await startSite();
  const { engine, drop } = await emptyDatabase("sqlite");
  await storeDevices(engine, site);
  const models = await openModels(engine);
  const doors = site.controllers.map(({ serial }) => ({ door: `serial ${serial}`, isOver: false }));
  // Evacuations that aren't over, as a server would find them after a fire.
  await models.Evacuation.table.insertAll(doors);
  // Sets the stored version back, so that the server takes its next start for an update.
  await models.Version.table.update({ version: "v_2_6" }, {});
  await models.connection.close();
  const server = await serve(site, { engine, drop }, onTestFinished);
  const root = await server.asRoot();
  const told = { body: { data: { mode: "NORMAL", stillEvacuated: 0 } } };
  await within(20_000, async () => {
    expect(await statuses(root)).toEqual(Array(4).fill("ONLINE"));
    expect(await root.get("/mode")).toMatchObject(told);
  });
  // The journals of the doors have to be empty, which also rules out a door that was opened and
  // locked again before the check.
  expect(site.controllers.flatMap((door) => door.events())).toEqual([]);
});

describe.concurrent("a fire reaches every door", () => {
  // Functions, so that a database is made inside the test that uses it. test.for gives the context
  // as a second argument, which test.each doesn't.
  test.for([
    ["without PostgreSQL", () => postgresThatIs("away")],
    ["while PostgreSQL hangs", () => postgresThatIs("hanging")],
    ["during a long write transaction on SQLite", busySqlite],
  ] as const)("%s, and is recorded once afterwards", async ([, prepare], { onTestFinished }) => {
    const site = await startSite();
    const { engine, begin, drop } = await prepare();
    const ids = await storeDevices(engine, site);
    const server = await serve(site, { engine, drop }, onTestFinished);
    const root = await server.asRoot();
    await within(20_000, async () => expect(await statuses(root)).toEqual(Array(4).fill("ONLINE")));

    // Either sign counts as open, since a door without the fire mode just has its lock released.
    const open = () => site.controllers.map(({ status }) => status.evacuation || status.lockReleased);
    const allAre = (state: boolean) => within(10_000, () => expect(open()).toEqual(Array(4).fill(state)));
    const mode = async () => (await root.get("/mode")).body;
    // From here on the database is out of reach. The login and the doors were made ready before.
    const end = await begin();
    // What takes the database can take the lines, too.
    await site.offline();
    await site.online();
    site.controller(DOOR).fire(true);
    await allAre(true);
    expect(await mode()).toMatchObject({ data: { mode: "FIRE" } });
    // Opening the input doesn't end the fire. The doors lock after the request below.
    site.controller(DOOR).fire(false);
    expect(await root.send("POST", "/mode", { mode: "NORMAL" })).toMatchObject({ status: 200 });
    await allAre(false);
    // A second fire, this time from the switch, still without the database.
    expect(await root.send("POST", "/mode", { mode: "FIRE" })).toMatchObject({ status: 200 });
    await allAre(true);
    expect(await root.send("POST", "/mode", { mode: "NORMAL" })).toMatchObject({ status: 200 });
    await allAre(false);

    end();
    // What the door itself has written is the measure. Fewer records in the journal would mean a
    // lost one, more a double one. The page holds 100, so the door has to stay below that.
    const written = site.controller(DOOR).events().length;
    const journal = `/controller/${ids.get(DOOR)}/events?draw=1&start=0&length=100`;
    const recorded = async () => ((await root.get(journal)).body as { data: { data: object[] } }).data.data;
    await within(20_000, async () => expect(await recorded()).toHaveLength(written));
    expect(await mode()).toMatchObject({ data: { mode: "NORMAL" } });
  });
});

/** So many milliseconds the doors are behind. */
let past = 0;

/** By the records of the doors it has happened so many milliseconds ago. */
function earlier(ms: number, happen: () => void): void {
  // happen has to write its record before it returns. As nothing is awaited in between, no other
  // test that runs at the same time sees the changed value.
  past = ms;
  happen();
  past = 0;
}

const closeEarlier = (door: Controller) => earlier(180_000, () => door.fire(true));

/** Ends when the server has looked through the journal of a door three times. */
async function listen(browser: Browser, door: Controller, id?: number): Promise<void> {
  const recorded = async () => {
    const { body } = await browser.get(`/controller/${id}/events?draw=1&start=0&length=1`);
    return (body as { data: { recordsTotal: number } }).data.recordsTotal;
  };
  // One record at a time: with 7 in the journal, a badge is held to the door and the next one
  // waits until the server shows 8.
  for (let badge = 0; badge < 3; badge++) {
    const before = await recorded();
    door.badge("0000001A2B3C", "in");
    await within(20_000, async () => expect(await recorded()).toBeGreaterThan(before));
  }
}

/**
 * Repeats the check every 100 ms until it no longer throws, and fails with its last error. A check
 * that merely returns false would pass, so it needs an expect.
 */
function within(timeout: number, check: () => unknown): Promise<unknown> {
  return vi.waitFor(check, { timeout, interval: 100 });
}

/**
 * Also lists doors that were found but aren't in the system, which inSystem tells apart.
 */
async function controllers(browser: Browser): Promise<{ inSystem: boolean; status: string }[]> {
  const { body } = await browser.get("/controllers?draw=1&start=0&length=100");
  return (body as { data: { inSystem: boolean; status: string }[] }).data;
}

async function statuses(browser: Browser): Promise<string[]> {
  return (await controllers(browser)).map(({ status }) => status);
}
