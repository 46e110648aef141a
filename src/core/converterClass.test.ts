/*
 * Drives a real ConvertorClass against a simulated bus and checks what reaches the doors when
 * lines break, fires begin and end, and controllers move or stay silent. Before a test a fresh
 * site is started, and drive() stores its controllers, builds the converter and starts it. The
 * tests then steer the simulator and watch its requests, the controllers' records and the
 * converter's own state. Date.now runs ahead by a shared offset that skip() raises, so long pauses
 * cost no real time, while sockets and timers keep their real pace. That is why results are polled
 * for and not read at once.
 */
import { once } from "node:events";
import { type AddressInfo, createServer, type Socket } from "node:net";
import { setTimeout as delay } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { mixedControllers, type Site, startSite } from "../../simulator/index.ts";
import { onBothEngines } from "../../test/support/database.ts";
import { forgetEvacuations } from "../../test/support/devices.ts";
import { type BasicResponse, ok } from "../utils/response.ts";
import { AccessGateWayClass } from "./accessGatewayClass.ts";
import { readMemory } from "./controller/memory.ts";
import { FireReason, type Run } from "./controllerClass.ts";
import { laps } from "./converter/laps.ts";
import { log } from "./converter/log.ts";
import { ConvertorClass, type LineRecord } from "./converterClass.ts";
import type { VantelClient } from "./vantelClient.ts";
import { ControllerTypeNum } from "./vantelTypes.ts";

// The driver reads them when it is loaded.
vi.hoisted(() => {
  // A plain assignment below the imports would come too late, since imported modules run before
  // the body of the importing one. The block that vi.hoisted gets runs ahead of them.
  process.env.CONVERTER_POLLING_INERVAL = "10";
  process.env.TCP_CLIENT_WRITE_TIME_OUT = "300";
  process.env.TCP_SERVER_WRITE_TIME_OUT = "300";
});

onBothEngines((database) => {
  let site: Site;
  let converter: ConvertorClass;
  // Milliseconds by which the mocked clock is ahead of the real one. It goes back to zero before
  // each test.
  let skipped: number;

  beforeEach(async () => {
    // The real function is taken out before the spy replaces it. If the mock called Date.now
    // itself, it would call itself without end.
    const { now } = Date;
    skipped = 0;
    vi.spyOn(Date, "now").mockImplementation(() => now() + skipped);
    site = await startSite();
  });

  // The converter goes first, so that it doesn't try to reach a site that has just been stopped.
  // The complaints are checked last, because a failing expectation ends the hook and would leave
  // the steps after it undone.
  afterEach(async () => {
    await converter.dispose();
    await site.stop();
    await database.models.Converter.empty();
    forgetEvacuations(database.models);
    vi.restoreAllMocks();
    expect(site.complaints).toEqual([]);
  });

  /** Adds the simulated converter with its controllers to the system, and begins to drive it. */
  async function drive(line: Partial<LineRecord> = {}, socket?: Socket): Promise<void> {
    const { models } = database;
    const place = { type: "TCP", address: "127.0.0.1", port: site.port } as const;
    const record = { num: 1, client: "0.0.0.0", ...place, ...line };
    const { address, port, type: connType } = record;
    const row = await models.Converter.table.insert({ address, port, connType, state: "ACTIVE" });
    for (const { address, serial, type } of site.controllers)
      await models.Controller.add({ idOnBus: address, serial, type: ControllerTypeNum[type] }, row.id);
    // The gateway is built by hand here, so its ready flag is also set by hand, before the
    // converter gets hold of it.
    const services = { models, accessGate: new AccessGateWayClass(models) };
    services.accessGate.isReady = true;
    converter = new ConvertorClass(services, record, undefined, socket);
    // A converter that has dialled in is asked for its serial number before it is started. The
    // other kinds open their line themselves and skip this step.
    if (socket) expect(await converter.assaignClient()).toMatchObject({ data: { serial: "00214" } });
    converter.initConverter({ ...row, inSystem: true });
  }

  /** The pauses between two attempts are over at once. */
  function skip(ms: number): void {
    // Only Date.now jumps. A setTimeout that is already running still takes its real time, and the
    // code under test notices the jump when it next compares times. Calls add up.
    skipped += ms;
  }

  function door(serial: number) {
    const controllers = [...converter.controllersManager.listMap.values()];
    // The serial is compared as a number because the props may hold it as text. A door that isn't
    // known yet throws, which inside waitUntil just means another try, so door(9999) can be
    // awaited before anybody has added it.
    const found = controllers.find(({ props }) => Number(props.serial) === serial);
    if (!found) throw new Error(`There is no controller ${serial}`);
    return found;
  }

  // The direction is left unknown so that a test can also pass a wrong one, such as 2.
  const openDoor = (serial: number, direction: unknown) =>
    converter.commands.openDoor(door(serial).props.id, direction);
  // The raw records that a simulated controller has made, found by its present bus address and not
  // by its serial. In these tests 4682 begins at address 2, 4683 at 3 and 4685 at 5.
  const records = (address: number) => Array.from(site.controller(address).events(), ({ raw }) => raw);
  // The check is repeated every 10 ms until it no longer throws, so it has to fail by an
  // expectation or an error; returning false would pass. The timeout counts real time, not skipped
  // time.
  const waitUntil = (check: () => void, timeout = 15_000) => vi.waitFor(check, { timeout, interval: 10 });
  const waitForStatus = (status: string) =>
    waitUntil(() => {
      for (const { serial } of site.controllers) expect(door(serial).status).toBe(status);
    });

  // The stored evacuation and the mode of the converter are two separate things, and both have to
  // end. One test below begins an evacuation with the mode left as it is.
  function endFire() {
    converter.services.models.Evacuation.end();
    converter.setInternalMode("NORMAL");
  }

  /** A bus that was away comes back with another device in the place of the first door. */
  async function returnWithAnotherDevice(port: number): Promise<void> {
    // The port has to be free, so the caller stops the old site first. The new one is put into the
    // shared variable, and so the helpers and the clean-up work with it from then on.
    const [first, ...others] = mixedControllers(4);
    site = await startSite({ port, controllers: [{ address: 2, ...first, serial: 9999 }, ...others] });
  }

  /** Begins a long operation, and answers with what ends it. */
  function occupyLine(): Promise<() => void> {
    // The promise resolves only when the queue has begun the work, so after awaiting it the line
    // is surely taken. The push isn't awaited, as it can't end before the caller has called the
    // function it gets here.
    return new Promise((begun) => {
      const work = () => new Promise<BasicResponse>((resolve) => begun(() => resolve(ok("done"))));
      void converter.queue.push({ controllerId: door(4682).props.id, fireLock: false, function: work });
    });
  }

  test("finds the controllers and opens a door", async () => {
    await drive();
    await waitForStatus("ONLINE");
    expect(converter).toMatchObject({
      status: "CONNECTED",
      props: { serial: "00214", type: "K480-WEB" },
      info: { firmwareVersion: "3.0.75" },
    });
    expect(door(4685).info).toMatchObject({ firmwareVersion: "3.7", memorySizeBits: 8192 });

    const opened = { status: "OK", message: "Set door state done successfully" };
    expect(await openDoor(4682, "out")).toMatchObject(opened);
    // The wrong direction must not reach the door: the expectation below finds exactly one record,
    // that of the first command.
    expect(await openDoor(4682, 2)).toMatchObject({ message: "Wrong state: {2}" });
    expect(records(2)).toEqual([expect.stringMatching(/^09/)]);
  });

  test("writes lock times that fit into a byte, and no others", async () => {
    await drive();
    await waitForStatus("ONLINE");
    const { id } = door(4682).props;
    // The three times are stored one byte each, multiplied by ten: 3 becomes 30 (1e), 0.5 becomes
    // 5 (05) and 10 becomes 100 (64).
    const stored = () => site.controller(2).memory(0xa0, 0).toString("hex", 0, 3);
    const times = { lockOpenTime: 3, waitForOpenTime: 0.5, waitForLoseTime: 10 };
    expect(await converter.commands.setLockParams(id, times)).toMatchObject({ status: "OK" });
    expect(stored()).toBe("1e0564");
    // 30 times ten is 300, more than the 255 that a byte can hold. The whole call is refused, and
    // the two times that would fit aren't written either, as the unchanged memory shows.
    const tooLong = await converter.commands.setLockParams(id, { ...times, lockOpenTime: 30 });
    expect(tooLong).toMatchObject({ status: "ERROR_INVALID_PARAMETER" });
    expect(stored()).toBe("1e0564");
    expect(await converter.commands.getLockParams(id)).toMatchObject({ data: times });
  });

  test("evacuates every door, and ends it also when the line was down in between", async () => {
    await drive();
    await waitForStatus("ONLINE");
    // A door that is under repair for a moment must still be evacuated with the others.
    door(4682).setRepairState("READ_INFO_ERROR", "It has just missed a poll");
    converter.setInternalMode("FIRE");
    await waitUntil(() => {
      // The controller at address 4 doesn't make the same record as the rest: its door is opened,
      // and leaves a record like that of an ordinary opening.
      for (const address of [2, 3, 5]) expect(records(address)).toEqual([expect.stringMatching(/^260901/)]);
      expect(records(4)).toEqual([expect.stringMatching(/^09/)]);
    }, 3000);
    expect(await openDoor(4682, "in")).toMatchObject({
      status: "ERROR_ACCESS_DENIED",
      message: "Fire mode is active: equipment control is locked",
    });

    // The fire ends while nobody can be told. The doors have to get the end once the line is back,
    // as their second record.
    site.offline();
    await waitUntil(() => expect(converter.status).toBe("DISCONNECTED"));
    endFire();
    await site.online();
    skip(31_000);
    await waitForStatus("ONLINE");
    await waitUntil(() => {
      for (const address of [2, 3, 5]) expect(records(address)[1]).toMatch(/^260000/);
    });
    skip(8000);
    // Twenty more requests show that polling has gone on for a while. Only then does a count of
    // two records prove that the end isn't sent again and again.
    const asked = site.requests.length;
    await waitUntil(() => expect(site.requests.length).toBeGreaterThan(asked + 20));
    for (const address of [2, 3, 5]) expect(records(address)).toHaveLength(2);
  });

  test("a new fire is told to every door, and so is one that a door may have forgotten", async () => {
    await drive();
    await waitForStatus("ONLINE");
    const evacuations = (address: number) =>
      records(address).filter((raw) => raw.startsWith("2609") || raw.startsWith("09"));
    // The count has to match exactly, so a door that is told twice of the same fire fails here as
    // well.
    const waitForEvacuation = (count: number, ...addresses: number[]) =>
      waitUntil(() => {
        for (const address of addresses) expect(evacuations(address)).toHaveLength(count);
      }, 5000);
    converter.setInternalMode("FIRE");
    await waitForEvacuation(1, 2, 3, 5);
    await waitUntil(() =>
      expect([4682, 4683, 4685].map((serial) => door(serial).fireState)).toEqual([1, 1, 1]),
    );
    endFire();
    // The end has to be on record before the second fire begins. Only so do two evacuations in a
    // door stand for two fires.
    await waitUntil(() => {
      for (const address of [2, 3, 5]) expect(records(address).at(-1)).toMatch(/^260000/);
    });
    converter.setInternalMode("FIRE");
    await waitForEvacuation(2, 2, 3, 5);

    // After its restart this controller is told again and gets a third record, while the door at
    // address 2, which hasn't restarted, stays at two.
    site.controller(3).restart();
    await waitForEvacuation(3, 3);
    expect(evacuations(2)).toHaveLength(2);
  });

  test("the doors that answer don't wait for those that don't", async () => {
    // The site from beforeEach is replaced before anything is driven, as twelve controllers are
    // needed: those at even addresses will answer, the others won't.
    await site.stop();
    site = await startSite({ controllers: mixedControllers(12) });
    await drive();
    await waitForStatus("ONLINE");
    const { client } = converter;
    const healthy = site.controllers.filter(({ address }) => address % 2 === 0);
    const silent = site.controllers.filter((one) => !healthy.includes(one));
    // Not all types keep an evacuation state, so for those that don't, a record of an opening
    // counts as well.
    const isEvacuated = (one: (typeof healthy)[number]) =>
      one.status.evacuation || one.events().some(({ raw }) => raw.startsWith("09"));
    // Silent controllers must not be taken for a broken line. The zero at the end shows that the
    // connection was never closed on their account.
    let closings = 0;
    client?.emitter.on("close", () => closings++);
    for (const one of silent) one.offline("silent");

    const opened = healthy.map(({ serial }) => openDoor(serial, "in"));
    for (const { status } of await Promise.all(opened)) expect(status).toBe("OK");
    converter.setInternalMode("FIRE");
    await waitUntil(() => expect(healthy.every((one) => isEvacuated(one))).toBe(true), 3000);
    await waitUntil(() => {
      for (const { serial } of silent) expect(door(serial).status).not.toBe("ONLINE");
    });
    const asked = () => {
      const requests = site.requests.filter(({ address }) => silent.some((one) => one.address === address));
      // The same bytes are a repetition, which costs little.
      return new Set(requests.map(({ bytes }) => bytes.toString("hex"))).size;
    };
    // In a fire they are asked more often.
    endFire();
    // The clock isn't moved here, so in half a second of real time fewer than three new kinds of
    // request may go to the silent doors.
    const before = asked();
    await delay(500);
    expect(asked() - before).toBeLessThan(3);

    converter.setInternalMode("FIRE");
    for (const one of silent) one.online();
    // Each 200 ms the clock jumps ten seconds, so that the pauses before the silent doors are
    // asked again run out one after another, however many there are.
    const clock = setInterval(() => skip(10_000), 200);
    await waitUntil(() => expect(silent.every((one) => isEvacuated(one))).toBe(true));
    clearInterval(clock);
    expect(closings).toBe(0);
  });

  test("a door command that waits never reaches a door that has begun to evacuate by itself", async () => {
    await drive();
    await waitForStatus("ONLINE");
    const finish = await occupyLine();
    const waiting = openDoor(4682, "in");
    // The fire begins after the command has been queued and before its turn. A check made only at
    // queueing would let it through, so the lock has to be looked at when the command is about to
    // run.
    door(4682).fireReason = FireReason.ON_BY_SENSOR;
    finish();
    expect(await waiting).toMatchObject({ status: "ERROR_ACCESS_DENIED", data: { fireLock: true } });
    expect(records(2)).toEqual([]);
  });

  test("a line that breaks twice is soon back", async () => {
    await drive();
    for (let time = 0; time < 2; time++) {
      await waitForStatus("ONLINE");
      await site.offline();
      await site.online();
      // The break has to be noticed before the clock is moved. A pause that began after the jump
      // would still have to be waited out in full.
      await waitUntil(() => expect(converter.client?.connState).toBe("DISCONNECTED"));
      skip(1001);
    }
    await waitForStatus("ONLINE");
  });

  test("a line that breaks again before the converter has answered is soon back", async () => {
    await drive();
    await waitForStatus("ONLINE");
    const lose = vi.spyOn(converter.reconnection, "lose");
    site.fault("drop", { times: 4 });
    // With breaks at 0 this waits for the first loss, with 3 for the fourth. The calls are counted
    // because a state could have changed back between two looks.
    for (let breaks = 0; breaks < 4; breaks++) {
      // On a busy machine the line is back before anybody looks.
      await waitUntil(() => expect(lose.mock.calls.length).toBeGreaterThan(breaks), 3000);
      skip(1001);
    }
    await waitForStatus("ONLINE");
  });

  test("a long run gives way to everybody else, and goes on where it was over a new connection", async () => {
    await drive();
    await waitForStatus("ONLINE");
    const cells = Array.from({ length: 200 }, (_, cell) => cell);
    // The first three bytes of the payload tell the reads of this run from other reads. The two
    // after them hold the offset: 24 is cell 3, since each cell takes 8 bytes.
    const isOfRun = ({ operation, payload }: (typeof site.requests)[number]) =>
      operation === 2 && payload?.readUIntBE(0, 3) === 0xa008;
    const read = () => {
      // Only neighbours are compared: 4, 5, 5, 6 becomes 4, 5, 6. A run that began anew would
      // still show up as a jump back.
      const asked = site.requests.filter(isOfRun).map(({ payload }) => (payload?.readUInt16BE(3) ?? 0) / 8);
      // A request whose answer was lost goes out again.
      return asked.filter((cell, index) => cell !== asked[index - 1]);
    };
    let opened: unknown;
    // What happens just before the cell with this number is read: a door command, a broken line
    // and a fire.
    const events: Record<number, () => unknown> = {
      30: async () => {
        const { status } = await openDoor(4683, "in");
        // The cells asked for by the time the door has opened. Thirty means cells 0 to 29, so the
        // command got in before cell 30 was read.
        opened = { status, cell: read().length };
      },
      90: () => site.offline(),
      150: () => converter.setInternalMode("FIRE"),
    };
    let isOver = false;
    const run: Run = async ({ props }, { header, line }) => {
      for (const cell of cells) {
        // On a slow line, where each exchange takes its time.
        skip(20);
        // This isn't awaited, because the door command needs the very line that the run is using.
        // Waiting for it here would keep the run from giving way.
        void events[cell]?.();
        await readMemory(props.idOnBus, header, 0xa0, 0, cell * 8, 8, line);
      }
      isOver = true;
      return ok("done");
    };
    const { visit } = laps.SYNC_CONTROLLER_EVENTS;
    /** How far the run had come whenever it gave way. */
    const pauses: number[] = [];
    // The visits to door 4682 are taken over to carry the long run, and the other doors keep their
    // real ones. The run is one function that is called again through goOn until it is over, and
    // it must continue in its loop, not start from cell 0.
    vi.spyOn(laps.SYNC_CONTROLLER_EVENTS, "visit").mockImplementation(async (one, controller, turn) => {
      if (controller !== door(4682)) return visit(one, controller, turn);
      if (!isOver) await turn.goOn(controller, run);
      pauses.push(read().length);
    });

    await waitUntil(() => expect(converter.client?.connState).toBe("DISCONNECTED"));
    await site.online();
    skip(31_000);
    // A pause at exactly 150 means that the run stopped for the fire before another cell was read.
    // The evacuation is then expected at the same door.
    await waitUntil(() => expect(pauses).toContain(150));
    await waitUntil(() => expect(records(2)).toEqual([expect.stringMatching(/^260901/)]));
    endFire();
    await waitUntil(() => expect(isOver).toBe(true));
    // Each of the 200 cells was read once and in order, across the door command, the new
    // connection and the fire.
    expect(read()).toEqual(cells);
    expect(opened).toEqual({ status: "OK", cell: 30 });

    // Counts the reads of the run between two requests to address 5, which stands for the doors
    // that wait meanwhile. Requests to other addresses don't set the count back.
    let [inARow, longest] = [0, 0];
    for (const request of site.requests) {
      if (isOfRun(request)) longest = Math.max(longest, ++inARow);
      else if (request.address === 5) inARow = 0;
    }
    expect(longest).toBeLessThan(60);
  });

  test("writing holds up the journals for three seconds, however long they have taken", async () => {
    await drive();
    await waitForStatus("ONLINE");
    let exchanges = 0;
    let isOver = false;
    // How many exchanges the writing got between two visits to door 4682, whose visit ends one
    // count and begins the next.
    const betweenLaps: number[] = [];
    const { visit } = laps.SYNC_CONTROLLER_EVENTS;
    vi.spyOn(laps.SYNC_CONTROLLER_EVENTS, "visit").mockImplementation((one, controller, turn) => {
      if (controller === door(4682)) {
        betweenLaps.push(exchanges);
        exchanges = 0;
        // The journal of this door seems to take nine seconds. The writing must not get a longer
        // share in return.
        skip(9000);
      }
      return visit(one, controller, turn);
    });
    // A maintenance that is set on a controller is picked up as one of its writings. Each exchange
    // takes 100 ms of the moved clock, so three seconds make about 30 of them, which lies between
    // the limits of 15 and 32 below.
    door(4683).maintenance = async ({ props }, { header, line }) => {
      for (let cell = 0; cell < 100; cell++) {
        await readMemory(props.idOnBus, header, 0xa0, 0, cell, 8, line);
        exchanges++;
        skip(100);
      }
      isOver = true;
      return ok("done");
    };
    await waitUntil(() => expect(isOver).toBe(true));
    expect(Math.max(...betweenLaps)).toBeGreaterThan(15);
    expect(Math.max(...betweenLaps)).toBeLessThan(32);
  });

  test("a lost line refuses commands at once and comes back by itself", async () => {
    await drive();
    await waitForStatus("ONLINE");
    const known = door(4683);
    // These are set before the break to see whether they outlive it. The controller must stay the
    // same object, with its flag and its fire, when it comes back.
    Object.assign(known, { invokeIdentifiersFlag: true, fireReason: FireReason.ON_BY_SENSOR });

    site.offline();
    await waitUntil(() => expect(converter.client?.connState).toBe("DISCONNECTED"));
    expect(await openDoor(4682, "in")).toMatchObject({ message: "Conveter in DISCONNECTED" });
    await waitForStatus("OFFLINE");
    skip(31_000);

    await site.online();
    skip(31_000);
    await waitForStatus("ONLINE");
    // The command that was refused during the break must not be carried out later, when the line
    // is back.
    expect(records(2)).toEqual([]);
    expect(door(4683)).toBe(known);
    expect(known).toMatchObject({ invokeIdentifiersFlag: true, fireState: 1 });
  });

  test("a door command that waits too long behind other work never reaches the bus", async () => {
    await drive();
    await waitForStatus("ONLINE");
    const finish = await occupyLine();

    // Only these two timers are replaced, and before the command is given, so that its time limit
    // runs on the false clock. The real ones return right afterwards, since the polling below
    // needs them.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const late = openDoor(4682, "in");
    await vi.advanceTimersByTimeAsync(10_000);
    vi.useRealTimers();
    expect(await late).toMatchObject({ status: "ERROR_TIMEOUT" });
    // A promise that is still pending loses against a plain value. So this shows that the work
    // holding the line goes on, though the command behind it has given up.
    expect(await Promise.race([converter.operation, "under way"])).toBe("under way");
    finish();
    await converter.operation;
    expect(await openDoor(4683, "in")).toMatchObject({ status: "OK" });
    expect(records(2)).toEqual([]);
  });

  test("a controller whose address belongs to another one is left alone until a scan finds it", async () => {
    await drive();
    await waitForStatus("ONLINE");
    // The scan of a new connection is soon followed by another one.
    const scans = () => site.requests.filter(({ address }) => address === 0);
    // If the second scan were still to come, it could find the moved controllers at once, and the
    // state without an address would never be seen.
    await waitUntil(() => expect(scans()).toHaveLength(2));
    // The order matters, as controllers are looked up by their present address. The first has to
    // leave address 2 before the second takes it, and is then reached as 9 to be switched off.
    site.controller(2).address = 9;
    site.controller(3).address = 2;
    site.controller(9).offline();
    skip(5000);
    await waitUntil(() => expect(door(4682).props.idOnBus).toBeNull());
    expect(await openDoor(4682, "in")).toMatchObject({ status: "ERROR_NOT_READY" });
    site.controller(9).online();
    skip(40_000);
    await waitUntil(() => expect([door(4682).props.idOnBus, door(4683).props.idOnBus]).toEqual([9, 2]));
  });

  test("controllers that have changed places are soon found there, and hear of a fire", async () => {
    await drive();
    await waitForStatus("ONLINE");
    const scans = () => site.requests.filter(({ address }) => address === 0);
    await waitUntil(() => expect(scans()).toHaveLength(2));
    // Both are looked up before either moves. After one change, two controllers would share an
    // address and the lookup would no longer tell them apart.
    const [one, other] = [site.controller(2), site.controller(3)];
    [one.address, other.address] = [3, 2];
    skip(5000);
    await waitUntil(() => expect([door(4682).props.idOnBus, door(4683).props.idOnBus]).toEqual([3, 2]), 3000);
    converter.setInternalMode("FIRE");
    await waitUntil(() => expect([one, other].map(({ status }) => status.evacuation)).toEqual([true, true]));
  });

  test("a controller that gets the address of a switched-off one is found there", async () => {
    await drive();
    await waitForStatus("ONLINE");
    await door(4682).switchState("disactive");
    site.controller(2).address = 9;
    site.controller(3).address = 2;
    skip(40_000);
    await waitUntil(() => expect(door(4683).props.idOnBus).toBe(2), 3000);
    // The address of a switched-off controller is still kept up to date, so that it doesn't go on
    // claiming the one that now belongs to another.
    expect(door(4682).props.idOnBus).toBe(9);
  });

  test("a serial converter is polled only in Advanced mode", async () => {
    site.mode = 0;
    await drive({ type: "SERIAL", address: await site.openSerial(), port: 230_400 });
    await waitUntil(() => expect(converter.modeCheck.wrongMode).toBe(true));
    expect(await openDoor(4682, "in")).toMatchObject({
      status: "ERROR_NOT_READY",
      message: "Converter is not in Advanced mode (mode 0 Normal)",
    });
    // In the wrong mode one and the same request is repeated and nothing else is sent, so the
    // doors aren't polled at all.
    expect(new Set(site.requests.map(({ bytes }) => bytes.toString("hex")))).toEqual(new Set(["c80d"]));
    site.mode = 1;
    skip(31_000);
    await waitForStatus("ONLINE");
  });

  test("a line on which nobody answers is opened anew, three times at once and then with patience", async () => {
    await drive();
    await waitForStatus("ONLINE");
    // In any other mode it doesn't take these requests.
    site.mode = 0;
    skip(40_000);
    // After four failed exchanges no further attempt is due until the clock moves on. The next one
    // finds the mode put right.
    await waitUntil(() => expect(converter.reconnection.exchangeErrorCount).toBe(4));
    expect(converter.reconnection.isDue).toBe(false);
    site.mode = 1;
    skip(31_000);
    await waitForStatus("ONLINE");
  });

  test("a door that starts later than its converter soon hears of a fire", async () => {
    await drive();
    await waitForStatus("ONLINE");
    const late = site.controller(3);
    late.offline("mute");
    await site.offline();
    await waitForStatus("OFFLINE");
    const before = site.requests.length;
    await site.online();
    skip(1001);
    converter.setInternalMode("FIRE");
    // Counts what was asked of address 3 since the line broke. Four such requests without an
    // answer show that the scan has given the door up, and only then may it start to answer.
    const passports = () =>
      site.requests.slice(before).filter(({ address, command }) => address === 3 && command === 0x20);
    // The scan gives it up, and the next one is further away.
    await waitUntil(() => expect(passports()).toHaveLength(4));
    late.online();
    skip(5001);
    await waitUntil(() => expect(late.status.evacuation).toBe(true), 3000);
  });

  test("a fire that has begun while the converter was switched off is heard afterwards", async () => {
    await drive();
    // The fires that are already known have to be complete first, so that the one begun during the
    // switch-off can be told from them.
    await waitUntil(() => expect(door(4682).knownFires.areComplete).toBe(true));
    // The listener is set before the fire begins, since once() doesn't catch an event that has
    // passed. It resolves with the list of arguments, hence the array in the expectation.
    const heard = once(converter.services.accessGate.eventTransmiter, "AGW_FIRE_ALARM");
    await converter.setState("disactive");
    site.controller(2).fire(true);
    skip(180_000);
    await converter.setState("active");
    expect(await heard).toMatchObject([{ serial: "4682" }]);
  });

  test("the operator's switch closes the line, and whoever waits for it is told", async () => {
    await drive();
    await waitForStatus("ONLINE");
    const finish = await occupyLine();
    const waiting = openDoor(4682, "in");
    await converter.setState("disactive");
    // The waiting command gets its answer while the work ahead of it is still unfinished: finish()
    // is called only afterwards.
    expect(await waiting).toMatchObject({ message: "Conveter in disactive mode" });
    finish();
    await waitForStatus("OFFLINE");
    const off = { status: "DISACTIVE", client: { connState: "DISCONNECTED" } };
    await waitUntil(() => expect(converter).toMatchObject(off));

    await converter.setState("active");
    skip(4000);
    await waitForStatus("ONLINE");
    expect(records(2)).toEqual([]);
  });

  test("a converter that can't be reached is tried again, quickly for five minutes and then with patience, unless its doors have to hear of a fire", async () => {
    site.offline();
    await drive();
    // The spy comes after drive(), so the attempt made there isn't counted. The number of calls is
    // compared exactly, which means that one attempt too many fails as well.
    const start = vi.spyOn(converter.client as VantelClient, "start");
    let attempts = 0;
    const tryAgain = async (times: number, pause = 1001) => {
      for (let time = 0; time < times; time++) {
        skip(pause);
        attempts++;
        await waitUntil(() => expect(start).toHaveBeenCalledTimes(attempts));
      }
    };
    await tryAgain(1);
    const journal = vi.spyOn(log, "journal");
    await tryAgain(8);
    expect(journal).not.toHaveBeenCalled();
    // Five minutes pass at once, and with them the time of quick attempts. After that a second
    // isn't enough, as the unchanged count shows, while 30 seconds are.
    await tryAgain(1, 300_000);
    skip(1001);
    await delay(100);
    expect(start).toHaveBeenCalledTimes(attempts);
    await tryAgain(2, 30_001);

    // In a fire the doors behind it have to open as soon as it is back.
    converter.setInternalMode("FIRE");
    await tryAgain(5);
    // And afterwards they are open for everybody until it is back.
    converter.services.models.Evacuation.begin([door(4682).props.device]);
    endFire();
    await tryAgain(5);
    // After a restart of the server in a fire the mode is normal, and nobody has ended that fire.
    converter.services.models.Evacuation.begin([door(4682).props.device]);
    await tryAgain(5);
    await site.online();
  });

  test("a changed address moves the line there at once", async () => {
    site.offline();
    const other = await startSite();
    await drive({ port: other.port });
    await waitForStatus("ONLINE");
    await site.online();
    expect(await converter.updateProps({ port: site.port, desc: "" })).toMatchObject({ status: "OK" });
    skip(4000);
    // Both sites have the same doors, so their status alone wouldn't tell which line is in use.
    // The requests on the new one do.
    await waitUntil(() => expect(site.requests.length).toBeGreaterThan(20));
    await waitForStatus("ONLINE");
    await other.stop();
    expect(await database.models.Converter.table.findById(converter.props.id)).toMatchObject({
      port: site.port,
    });
  });

  /** A port for converters that dial in. */
  async function awaitCalls() {
    // Port 0 lets the system choose a free one, which is read once the server is listening.
    const server = createServer().listen(0, "127.0.0.1");
    await once(server, "listening");
    const { port } = server.address() as AddressInfo;
    const dialIn = async () => {
      // The wait begins before the site dials, or a quick connection could arrive before anybody
      // listens for it.
      const accepted = once(server, "connection");
      await site.dial("127.0.0.1", port);
      const [socket] = await accepted;
      return socket as Socket;
    };
    return { server, port, dialIn };
  }

  test("a converter that dials in is driven over its latest connection", async () => {
    const { server, port, dialIn } = await awaitCalls();
    await drive({ type: "SERVER", port }, await dialIn());
    await waitForStatus("ONLINE");

    // The second connection replaces the first while that one is still open. Twenty further
    // requests show that polling has moved over to it.
    await converter.reinitClient(await dialIn());
    const asked = site.requests.length;
    await converter.client?.start();
    await waitUntil(() => expect(site.requests.length).toBeGreaterThan(asked + 20));
    skip(4000);
    await waitForStatus("ONLINE");
    expect(await openDoor(4682, "in")).toMatchObject({ status: "OK" });
    server.close();
  });

  test("whatever gets lost when a converter dials in, its doors hear of a fire at once and are soon back", async () => {
    const { server, port, dialIn } = await awaitCalls();
    await drive({ type: "SERVER", port }, await dialIn());
    await waitForStatus("ONLINE");
    // Either sign counts, because the controller at address 4 never shows an evacuation state and
    // only releases its lock. With both signs all four doors can be counted.
    const evacuated = () => site.controllers.filter(({ status }) => status.evacuation || status.lockReleased);

    await converter.reinitClient(await dialIn());
    const asked = site.requests.length;
    site.fault("silent", { times: 3 });
    await converter.client?.start();
    await waitUntil(() => expect(site.requests.length).toBeGreaterThan(asked + 2));
    converter.setInternalMode("FIRE");
    await waitUntil(() => expect(evacuated()).toHaveLength(4), 5000);
    await waitForStatus("ONLINE");
    server.close();
  });

  test("a fire reaches the doors behind a proxy server also when their line breaks and an answer gets lost", async () => {
    await drive();
    await waitForStatus("ONLINE");
    const port = await site.openProxy("KEY");
    await converter.updateProps({ connType: "PROXY", port, authKey: "KEY" });
    // The old line is still up when updateProps returns, or may be. Waiting for OFFLINE first
    // makes sure that the ONLINE after it comes from the proxy.
    await waitForStatus("OFFLINE");
    await waitForStatus("ONLINE");
    site.fault("drop");
    site.fault("silent", { times: 2 });
    converter.setInternalMode("FIRE");
    const locked = () =>
      site.controllers.filter(({ status }) => !status.evacuation && !status.lockReleased).length;
    await waitUntil(() => expect(locked()).toBe(0), 5000);
  });

  test("a device that has come to a door's address is evacuated in its place, and also hears of the end", async () => {
    await drive();
    await waitForStatus("ONLINE");
    const { port } = site;
    await site.stop();
    converter.setInternalMode("FIRE");
    await returnWithAnotherDevice(port);
    skip(1001);
    const evacuations = () => site.controllers.map(({ status }) => status.evacuation);
    // The third, at address 4, has no evacuation state, so false is right for it. The first is the
    // new device 9999, which is told of the fire although it isn't the door that was there.
    await waitUntil(() => expect(evacuations()).toEqual([true, true, false, true]), 5000);
    await waitUntil(() => expect(door(9999).props.idOnBus).toBe(2));
    endFire();
    await waitUntil(() => expect(evacuations()).toEqual([false, false, false, false]), 5000);
    expect(door(4682).props.idOnBus).toBeNull();
  });

  test("such a device is evacuated also when it was there before the fire, and nobody has added it yet", async () => {
    await drive();
    await waitForStatus("ONLINE");
    const { port } = site;
    await site.stop();
    await waitUntil(() => expect(converter.status).toBe("DISCONNECTED"));
    await returnWithAnotherDevice(port);
    skip(31_000);
    await waitUntil(() => expect(door(9999).props.idOnBus).toBe(2));
    // The fire begins just as the line is back, and nobody has been found on it yet.
    site.fault("drop");
    // The loop looks again at each turn of the event loop, because the moment in which the address
    // is unknown may be shorter than the 10 ms of waitUntil.
    while (door(9999).props.idOnBus !== null) await delay(0);
    converter.setInternalMode("FIRE");
    await waitUntil(() => expect(site.controller(2).status.evacuation).toBe(true), 5000);
    endFire();
    await waitUntil(() => expect(site.controller(2).status.evacuation).toBe(false), 5000);
  });

  test("such a device hears of the end also when that comes before its passport", async () => {
    await drive();
    await waitForStatus("ONLINE");
    const { port } = site;
    await site.stop();
    converter.setInternalMode("FIRE");
    await returnWithAnotherDevice(port);
    skip(1001);
    while (!site.controller(2).status.evacuation) await delay(0);
    endFire();
    // Still four controllers, so the new device hasn't been added when the fire ends. It must hear
    // of the end all the same, though nothing in the list stands for it yet.
    expect(converter.controllersManager.listMap.size).toBe(4);
    await waitUntil(() => expect(door(9999).props.idOnBus).toBe(2));
    await waitUntil(() => expect(site.controller(2).status.evacuation).toBe(false), 5000);
  });

  test("a door that is switched off before it has heard of the end locks all the same, and stays off", async () => {
    await drive();
    await waitForStatus("ONLINE");
    converter.setInternalMode("FIRE");
    const evacuated = () => site.controllers.filter(({ status }) => status.evacuation).length;
    await waitUntil(() => expect(evacuated()).toBe(3));
    await site.offline();
    endFire();
    // The door is switched off while the line is down, so the end of the fire is still owed to it.
    // It has to be told without being switched on again.
    await door(4682).switchState("DISACTIVE");
    await site.online();
    skip(1001);
    await waitUntil(() => expect(evacuated()).toBe(0), 5000);
    expect(door(4682).status).toBe("DISACTIVE");
  });

  test("while another device sits on its port, a converter is left alone", async () => {
    await drive();
    await waitForStatus("ONLINE");
    expect(await converter.setDeviceMismatch("A1")).toMatchObject({ data: { changed: true } });
    skip(60_000);
    // The last request may still be on its way.
    await delay(100);
    // The same count after another 100 ms of real time, with a minute skipped before, means that
    // not a single request was sent.
    const asked = site.requests.length;
    await delay(100);
    expect(converter).toMatchObject({ status: "DISCONNECTED", client: { connState: "DISCONNECTED" } });
    expect(site.requests).toHaveLength(asked);
    expect(await converter.setDeviceMismatch()).toMatchObject({ data: { changed: true } });
    await waitUntil(() => expect(converter.status).toBe("CONNECTED"));
  });

  test("maintenance is refused when it can't begin, and a clear also in a fire", async () => {
    await drive();
    await waitForStatus("ONLINE");
    await waitUntil(() => expect(door(4683).resources.scheduleSmart.isReady()).toBe(false));
    const { commands } = converter;
    const { id } = door(4683).props;
    expect(commands.queueControllerMaintenance("x", "clear").message).toBe("Wrong controller id: [x]");
    // An import that names neither cards nor events has nothing to do and is refused.
    expect(commands.queueControllerMaintenance(id, "import").message).toMatch(/^Nothing to read/);
    expect(commands.queueControllerMaintenance(String(id), "clear")).toMatchObject({
      message: `Controller [${id}] maintenance [clear] queued`,
      data: { controllerId: id, operation: "clear" },
    });
    // While the door is busy with something else, a further import is turned away. The mark
    // returned here has to be handed back to end that state.
    const mark = door(4683).startBusy("READ_CARDS");
    const busy = { status: "ERROR_BUSY", data: { busy: true } };
    expect(commands.queueControllerMaintenance(id, "import", { cards: true })).toMatchObject(busy);
    door(4683).endBusy(mark);
    await waitUntil(() => expect(door(4683)).toMatchObject({ maintenance: undefined, busy: null }));

    converter.setInternalMode("FIRE");
    // A fire forbids the clear, but not the import of events below, which only reads from the
    // controller.
    expect(commands.queueControllerMaintenance(id, "clear")).toMatchObject({ data: { fireLock: true } });
    expect(commands.queueControllerMaintenance(id, "import", { events: true })).toMatchObject({
      status: "OK",
    });
  });
});
