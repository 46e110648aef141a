/*
 * Checks how the journal of a simulated door is read over the bus, stored in the tables and handed
 * on to the access gateway. A test puts records into the ring of the door, directly or by badges
 * and fires, has `syncEventsThread` read them, and compares the stored rows, the events caught at
 * `pushEvent`, the alarms and the reports. `open` comes before the other helpers, since it sets
 * the site, the bus and the controller that they share. `restart` builds a new controller from the
 * tables, so what it still knows had to be stored. The date stands still unless a test moves it.
 */
import { Op } from "sequelize";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { readFrame, replyFrame } from "../../../simulator/frame.ts";
import type { ControllerOptions, Site } from "../../../simulator/index.ts";
import { openBus } from "../../../test/support/bus.ts";
import { onBothEngines } from "../../../test/support/database.ts";
import { loseClock } from "../../../test/support/devices.ts";
import { type ControllerRow, WHOLE_JOURNAL } from "../../models/controller.ts";
import type { Models } from "../../models/registry.ts";
import { failure, isOk, ok } from "../../utils/response.ts";
import { AccessGateWayClass, type FireAlarm, type IncomingEvent } from "../accessGatewayClass.ts";
import { Controller } from "./controller.ts";
import { syncFireModeTask } from "./fire.ts";
import { syncGenericInfoTask } from "./genericInfo.ts";
import { syncEventsThread } from "./journal.ts";
import { log } from "./log.ts";
import { clearMemoryKeepSettings } from "./memoryClear.ts";
import { parseControllerInfo } from "./passport.ts";
import { writeCurrentTime } from "./registers.ts";
import { readStoredStates } from "./storedState.ts";
import type { Bus, Passport } from "./types.ts";

/**
 * The address on the bus, which the simulated door, the row in the tables and each direct access
 * to its memory must have in common.
 */
const DOOR = 2;
const CARD = "0000001A2B3C";
/**
 * 17 May 2027, 9:30:10 UTC, since months count from 0 here. The records of the tests are written
 * around this moment: one "at 11" is a second ahead of it, one "at 05" five seconds old.
 */
const now = Date.UTC(2027, 4, 17, 9, 30, 10);
const line = { address: "10.0.0.5", port: 1000, connType: "TCP", state: "ACTIVE" };

onBothEngines((database) => {
  let models: Models;
  let site: Site;
  let bus: Bus;
  let closeBus: () => Promise<void>;
  let controller: Controller;
  let pushed: IncomingEvent[];
  let reported: Parameters<typeof log.report>[];

  beforeEach(async () => {
    // The mock has to be there before anything else runs, because helpers that move the time add
    // to what `Date.now` answers. With the real date they would start from today, and the stamps
    // in the records would be far off.
    vi.spyOn(Date, "now").mockReturnValue(now);
    models = database.models;
    await models.Converter.empty();
    reported = [];
    // Reports are kept instead of written, so that a test can tell which keys were reported, and
    // how often.
    vi.spyOn(log, "report").mockImplementation((...message) => void reported.push(message));
    vi.spyOn(console, "log").mockImplementation(() => {});
  });

  afterEach(async () => {
    // The controller stops before its bus is closed, so that it doesn't go on using a line that is
    // gone.
    controller.stop();
    await closeBus();
    // Each test also fails when the simulator has complained about what it was sent, even if its
    // own expectations hold.
    expect(site.complaints).toEqual([]);
    vi.restoreAllMocks();
  });

  /** A door whose journal is read for the first time. */
  async function open(options: Partial<ControllerOptions> = {}, fields: object = {}): Promise<void> {
    const doors = [{ address: DOOR, serial: 4682, ...options }];
    ({ site, bus, close: closeBus } = await openBus({ controllers: doors }));
    // The door gets the mocked time before its first read. Otherwise its badges would carry stamps
    // that don't fit `now`, and every comparison of times would be off.
    await writeCurrentTime(DOOR, bus.header, now, bus.line);
    const { id: converterId } = await models.Converter.table.insert(line);
    const common = {
      idOnBus: DOOR,
      type: "W-2T Net",
      serial: "4682",
      state: "ACTIVE",
      inverseDirection: false,
    };
    const row = await models.Controller.table.insert({
      ...common,
      converterId,
      utcTimeZoneId: 15,
      ...fields,
    });
    await load(row);
  }

  /** As after a start of the server or, with a gateway that goes on, after a load of the database. */
  async function load(row: ControllerRow, accessGate = new AccessGateWayClass(models)): Promise<void> {
    // The gateway is made ready by hand and its `pushEvent` replaced: each event lands in `pushed`
    // and is answered with success. `pushed` is a new array after each load, so it holds what was
    // handed on since the last one.
    await models.WaitingAccessEvent.table.delete();
    accessGate.isReady = true;
    pushed = [];
    vi.spyOn(accessGate, "pushEvent").mockImplementation((event) => {
      pushed.push(event);
      return ok("", event);
    });
    // The stored states are read before the former object is stopped and the new one is built. The
    // new controller thus begins with what the tables held at this moment, as it would after a
    // sudden end of the server.
    const stored = (await readStoredStates(models, [row.id])).get(row.id);
    // In the first test there is no former controller. Later it can be one that `afterEach` has
    // stopped already, so stopping twice must do no harm.
    controller?.stop();
    controller = new Controller({ ...row, idOnBus: DOOR, inSystem: true }, { models, accessGate }, stored);
    controller.setOnlineState();
    controller.info = { ...controller.info, ...passport() };
    controller.time = { stamp: now };
  }

  const passport = () =>
    parseControllerInfo(Buffer.concat([Buffer.alloc(6), site.controller(DOOR).passport()])).data as Passport;

  /** It is back at once, at the same address. */
  function loseLine(): void {
    // `idOnBus` is set again right after leaving, and the passport is read anew, so the controller
    // can be read at once. What the object has learnt about its journal is left to `leaveBus`.
    controller.leaveBus();
    Object.assign(controller.props, { idOnBus: DOOR });
    controller.info = { ...controller.info, ...passport() };
  }

  // These are the memory of the simulated door itself, not copies: what a test writes here is what
  // the next read over the bus gets. Bytes 8 and 9 of the registers hold the place where the door
  // writes next, bytes 10 and 11 the place up to which it was told that we have read.
  const registers = () => site.controller(DOOR).memory(0xd0, 0);
  const ring = () => site.controller(DOOR).memory(0xa0, 2);
  const writePointer = () => registers().readUInt16BE(8);
  /** Also waits for our tables to have it, which the line doesn't. */
  async function read() {
    // Tests that hold the database call `syncEventsThread` themselves. With this helper they would
    // wait for work that can't end before they let it go on.
    const result = await syncEventsThread(controller, bus);
    await controller.journal.store.work;
    return result;
  }

  /** The database doesn't answer until the returned function is called. */
  function holdTransactions(): () => void {
    let resume = () => {};
    const isBack = new Promise<void>((resolve) => {
      resume = resolve;
    });
    // The method is bound before it is replaced, so that work which was held runs in the real
    // transaction later. Calls made after the release go through without a wait.
    const { connection } = models;
    const transaction = connection.transaction.bind(connection);
    vi.spyOn(connection, "transaction").mockImplementation((work) => isBack.then(() => transaction(work)));
    return resume;
  }

  // The row is read from the table at this point, so a pointer that a test has set there takes
  // effect. Without a gateway passed in, a new one is made, and listeners on the old one hear
  // nothing more: fire tests call `watch` again.
  const restart = async (accessGate?: AccessGateWayClass) =>
    load((await models.Controller.table.findOne()) as ControllerRow, accessGate);

  /** Writes records as the controller would; a time stands for 17 May, 9:30. */
  function record(...records: string[]): void {
    for (const text of records) {
      // A record has eight bytes: type, two bytes for the cell or a detail, then month, day, hour,
      // minute and second, whose hex digits read as decimal ones. "0C 0000 at 10" becomes 0C 00 00
      // 05 17 09 30 10. There is no year in it.
      const raw = Buffer.from(text.replace("at", "05170930").replaceAll(" ", ""), "hex");
      ring().set(raw, writePointer());
      // The pointer goes round: the ring has 4096 bytes, or 512 records, so after the one at 4088
      // the next is written at 0, over the oldest.
      registers().writeUInt16BE((writePointer() + 8) % ring().length, 8);
    }
  }

  /** The controller acknowledges the end, and tells nothing of having left. */
  async function evacuateAndEnd(): Promise<void> {
    record("26 0901 at 10");
    await read();
    models.Evacuation.end([controller.props.device]);
    // The task tells the door of the end. Once the door has acknowledged it, nothing is pending,
    // although no record says that the door has left evacuation. Tests that use this helper start
    // from that gap.
    await syncFireModeTask(controller, bus);
    expect(controller.fireOffPending).toBe(false);
  }

  async function badgeAMinuteLater(times: number): Promise<void> {
    // `Date.now` is mocked already, so its present answer is the last mocked one, and the minutes
    // of several calls add up. The clock of the door follows, so that its stamps fit the new time.
    vi.spyOn(Date, "now").mockReturnValue(Date.now() + 60_000);
    await writeCurrentTime(DOOR, bus.header, Date.now(), bus.line);
    // A badge writes two records, the number of the card and the passage. 256 badges therefore
    // fill the whole ring of 512 records, which several tests rely on.
    for (let badge = 0; badge < times; badge++) site.controller(DOOR).badge(CARD, "in");
  }

  const journal = async () => {
    const events = await models.ControllerEvent.table.find();
    return events.map(({ type_num, code }) => [type_num, code]);
  };

  describe("the card of an event", () => {
    test.each([{}, { wiegand: true }, { x2: true }, { wiegand: true, x2: true }, { twoBanks: true }])(
      "is the one presented, or the one in the cell that the event names: %o",
      async (options) => {
        await open(options);
        site.controller(DOOR).put("C2448A");
        site.controller(DOOR).put(CARD);
        site.controller(DOOR).badge(CARD, "in");
        // The cells begin at 00C0. The second card put there is at 00C8 where a cell takes eight
        // bytes, and at 00C4 with `x2`, where it takes four.
        const cell = options.x2 ? "00C4" : "00C8";
        record(`10 ${cell} at 11`, `20 ${cell} at 12`, "20 0008 at 13", "20 01C0 at 14", "22 0000 at 15");
        await read();
        const none = "000000000000";
        // The badge gives two rows, 29 for the number and 2 for the passage. The records 10 and 20
        // that name the cell of the card give 8 and 17 with its number. At 0008 and 01C0 there is
        // no card, and 22 names none: our tables then have twelve zeros.
        expect(await journal()).toEqual([
          ...[29, 2, 8, 17].map((type) => [type, CARD]),
          ...[17, 17, 18].map((type) => [type, none]),
        ]);
        // The gateway gets null where the tables have zeros, and nothing for row 29: seven rows
        // make six events.
        expect(pushed.map(({ code }) => code)).toEqual([CARD, CARD, CARD, null, null, null]);
      },
    );

    test("is its own when two people cross in the door, whoever has their cells by now", async () => {
      await open();
      const other = "0000001A2B3D";
      for (const card of [CARD, other]) site.controller(DOOR).put(card);
      site.controller(DOOR).badge(CARD, "in");
      site.controller(DOOR).badge(other, "out");
      record("10 00C0 at 11");
      // Both cards are wiped from the memory before the first read. The numbers can now come from
      // the badge records alone, and that of the second card has to outlast this read, since its
      // passage is written after it.
      site.controller(DOOR).memory(0xa0, 0).fill(0xff, 0xc0);
      await read();
      record("22 0000 at 12", "11 00C8 at 13");
      await read();
      const passed = pushed.filter(({ type }) => type.code === 8);
      expect(passed).toMatchObject([
        { code: CARD, direction: 0 },
        { code: other, direction: 1 },
      ]);
    });

    // A clock on 1 January is too far off for its stamps to mean anything, and its event is
    // marked. One that is a minute slow still gives a usable date. The second badge comes after
    // the clock was set right and must be unmarked in both cases.
    test.each([
      ["no date while the clock of the controller is wrong", Date.UTC(2027, 0, 1), true],
      ["its date though the clock has lost a minute", now - 60_000, undefined],
    ])("tells %s", async (_, clock, isMisdated) => {
      await open();
      await writeCurrentTime(DOOR, bus.header, clock, bus.line);
      site.controller(DOOR).badge(CARD, "in");
      await controller.props.timeZoneCheck();
      await syncGenericInfoTask(controller, bus, true);
      site.controller(DOOR).badge(CARD, "in");
      // Both badges come home in this one read, when the clock is right already. Which of them is
      // misdated has to be known from the place in the ring where the clock was set.
      await read();
      expect(pushed.map((event) => event.isMisdated)).toEqual([isMisdated, undefined]);
    });

    test("tells its date again once the journal was cleared after the clock was set right", async () => {
      await open();
      site.controller(DOOR).badge(CARD, "in");
      await writeCurrentTime(DOOR, bus.header, Date.UTC(2027, 0, 1), bus.line);
      await controller.props.timeZoneCheck();
      await syncGenericInfoTask(controller, bus, true);
      await read();
      // The clear empties the ring, and its records start from the beginning again. A mark that
      // says "misdated up to here" would otherwise fall on new records that take the same places.
      controller.maintenance = clearMemoryKeepSettings(controller);
      expect(isOk(await controller.maintenance(controller, bus))).toBe(true);
      await badgeAMinuteLater(1);
      await read();
      expect(pushed.map(({ isMisdated }) => isMisdated)).toEqual([true, undefined]);
    });

    test("is asked for until the controller tells it, and no fire waits for that", async () => {
      await open();
      site.controller(DOOR).put(CARD);
      record("10 00C0 at 11");
      const write = bus.line.write.bind(bus.line);
      // The first two bytes of a request name the bank and the block. Bank 0, block 0xa0 holds the
      // cards, so only the look into the cells goes unanswered, while the registers and the
      // journal can still be read.
      const isOfCards = (data: string | Uint8Array) => {
        const [bank, block] = readFrame(Buffer.from(data as Uint8Array))?.payload ?? [];
        return bank === 0 && block === 0xa0;
      };
      const silence = vi
        .spyOn(bus.line, "write")
        .mockImplementation(async (...request) =>
          isOfCards(request[0]) ? { status: "ERROR_TIMEOUT", message: "No answer" } : write(...request),
        );
      await read();
      expect([controller.status, await journal()]).toEqual(["WAIT_REPAIR", []]);
      site.controller(DOOR).fire(true);
      controller.setOnlineState();
      await read();
      // The card is still unknown, so no row may be stored yet, neither of the passage nor of the
      // fire behind it. The state and the alarm of the fire don't wait for the tables.
      expect([controller.fireState, await journal()]).toEqual([1, []]);
      silence.mockImplementation(write);
      controller.setOnlineState();
      await read();
      expect((await journal())[0]).toEqual([8, CARD]);
      expect(pushed).toMatchObject([{ code: CARD }]);
    });

    test("that the controller doesn't know is the last one at its reader", async () => {
      await open();
      site.controller(DOOR).badge(CARD, "out");
      // The same once more, without the number before it.
      record("03 0000 at 11");
      await read();
      expect(pushed).toMatchObject([1, 1].map((code) => ({ code: CARD, direction: 1, type: { code } })));
    });

    // Record 55 carries the number of a card from its last byte to its first, and has no room for
    // a time: 3C2B1A000000 is card 0000001A2B3C. It takes its time from the record that follows.
    test("waits for the record that tells its time, also beyond a read", async () => {
      await open({}, { inverseDirection: true });
      record("55 00 3C2B1A000000");
      await read();
      expect(await journal()).toEqual([]);
      record("04 00C0 at 10");
      await read();
      const events = await models.ControllerEvent.table.find();
      expect(events).toMatchObject([
        { type_num: 29, code: CARD, time: now + 100, direction: 0, addrInBank: 0 },
        { type_num: 2, code: CARD, time: now + 100, direction: 1, addrInBank: 8 },
      ]);
      // Two numbers come before one record with a time, so one of them is left without any. That
      // is reported once, and the number that waited properly in the reads before causes no
      // report.
      record("55 00 3C2B1A000000", "55 00 3D2B1A000000", "04 00C0 at 10");
      await read();
      expect(reported.map(([, key]) => key)).toEqual(["PREPARE_PUSH_EVENTS_NO_TIME"]);
    });
  });

  describe("the time of an event", () => {
    test.each([
      ["for some seconds, as on a long bus", 5000, 0],
      ["for a minute", 60_000, 0],
      ["for a minute after its clock was set back by half of that", 60_000, 30_000],
    ])("counts, and not when we hear of it, if the door goes unread %s", async (_, pause, ahead) => {
      await open();
      const start = performance.now();
      // Elapsed time is taken from `performance.now`, which doesn't jump when a clock is set.
      // Mocking it lets the door go unread for a minute without waiting, while the date stays the
      // same.
      const clock = vi.spyOn(performance, "now").mockReturnValue(start);
      await writeCurrentTime(DOOR, bus.header, now + ahead, bus.line);
      await syncGenericInfoTask(controller, bus, false);
      await read();
      record("0C 0000 at 05");
      await read();
      clock.mockReturnValue(start + pause);
      record("0C 0000 at 06");
      await read();
      // The first record is read without a pause and counts as happening now, though its stamp is
      // five seconds old. After a pause the stamp decides: second 06 is four seconds before `now`,
      // and the first record of a second gets 100 ms, hence 4000 - 100 = 3900.
      expect(pushed.map(({ instant }) => instant)).toEqual([now, now - 3900]);
    });

    test("has the milliseconds that keep the order within a second", async () => {
      await open();
      record("0C 0000 at 10", "0E 0000 at 10");
      await read();
      record("0C 0000 at 10", "0E 0000 at 11");
      await read();
      // Records in the same second are 100 ms apart, also across two reads: 100 and 200 in the
      // first, 300 in the second. Second 11 starts anew with 100, which is 1100 after `now`.
      expect(pushed.map(({ time }) => time - now)).toEqual([100, 200, 300, 1100]);
    });

    // As records have no year, it has to be found from the date of the server and the zone of the
    // door. Around New Year the two can be in different years: at 20:59:58 UTC on 31 December a
    // door three hours ahead can write 00:00:01 of 1 January, which belongs to the next year.
    test.each([
      ["31 December, read at New Year", "2027-01-01T00:00:05Z", "12 31 23 59 58", "2026-12-31T23:59:58.100Z"],
      [
        "of a door that is already in the new year",
        "2026-12-31T22:30:00Z",
        "01 01 01 29 00",
        "2027-01-01T01:29:00.100Z",
      ],
      [
        "in the hour that summer time skips",
        "2027-03-28T02:30:00Z",
        "03 28 02 30 00",
        "2027-03-28T02:30:00.100Z",
      ],
      [
        "in the first second of a month",
        "2027-01-31T21:00:00Z",
        "02 01 00 00 00",
        "2027-02-01T00:00:00.100Z",
      ],
      [
        "after New Year, at a door that is ahead of the server",
        "2026-12-31T20:59:58Z",
        "01 01 00 00 01",
        "2027-01-01T00:00:01.100Z",
      ],
      [
        "before New Year, at a door that has left it behind",
        "2026-12-31T20:59:58Z",
        "12 31 23 59 59",
        "2026-12-31T23:59:59.100Z",
      ],
      ["29 February of a leap year", "2028-03-01T00:00:00Z", "02 29 10 00 00", "2028-02-29T10:00:00.100Z"],
    ])("%s", async (_, clock, time, expected) => {
      await open();
      vi.spyOn(Date, "now").mockReturnValue(Date.parse(clock));
      await controller.props.utcTimeZone.sync(18);
      record(`0C 0000 ${time}`);
      await read();
      expect(new Date(pushed[0]?.time ?? 0).toISOString()).toBe(new Date(expected).toISOString());
    });
  });

  describe("a fire", () => {
    const alarms: FireAlarm[] = [];

    beforeEach(async () => {
      await open();
      watch();
      // The models are shared by the tests, so the end of an evacuation in one of them would make
      // the fires of the next look as if they were over with it.
      models.Evacuation.endedAt = undefined;
    });

    function watch(): void {
      // The array is emptied, not replaced, because the listeners and the tests all hold this one.
      alarms.length = 0;
      controller.services.accessGate.eventTransmiter.on("AGW_FIRE_ALARM", (alarm) => alarms.push(alarm));
    }

    test("is heard while the database hangs, and stored once when it is back", async () => {
      const resume = holdTransactions();
      record("0C 0000 at 10");
      await syncEventsThread(controller, bus);
      site.controller(DOOR).fire(true);
      await syncEventsThread(controller, bus);
      expect(alarms).toMatchObject([{ serial: "4682", reasonName: "On by sensor Fire" }]);
      expect([controller.fireState, await journal()]).toEqual([1, []]);
      const { accessGate } = controller.services;
      const start = Date.now();
      vi.spyOn(Date, "now").mockReturnValue(start + 6000);
      // Something that has waited six seconds for the database makes the gateway late. The date is
      // set back before the database goes on, so the stored rows aren't affected by the jump.
      expect(accessGate.isLate).toBe(true);
      vi.spyOn(Date, "now").mockReturnValue(start);
      resume();
      await read();
      expect(accessGate.isLate).toBe(false);
      expect((await journal()).map(([type]) => type)).toEqual([6, 21]);
      expect([alarms, pushed]).toMatchObject([{ length: 1 }, { length: 1 }]);
    });

    test("leaves nothing late behind when its controller goes while the database is full", async () => {
      // No transaction succeeds any more, so the record stays in `unstored`. If the controller
      // didn't take it out when it stops, the gateway would count it as late for good.
      vi.spyOn(models.connection, "transaction").mockRejectedValue(new Error("disk I/O error"));
      record("0C 0000 at 10");
      await syncEventsThread(controller, bus);
      const { unstored } = controller.services.accessGate;
      expect(unstored.size).toBe(1);
      controller.stop();
      expect(unstored.size).toBe(0);
    });

    test.each([
      ["is heard late", [], 1],
      ["that is over isn't", ["26 0002 at 12"], 0],
      ["isn't either once the controller has restarted", ["14 0000 at 12"], 0],
    ])("during which the line was lost %s", async (_, later, heard) => {
      await read();
      // The read before makes the door a known one. After ten minutes without a line the stamp of
      // the fire is old, and it must be heard all the same, but once: the second read finds
      // nothing new.
      loseLine();
      record("26 0303 at 11", ...later);
      vi.spyOn(Date, "now").mockReturnValue(now + 600_000);
      await read();
      expect(alarms).toHaveLength(heard);
      await read();
      expect(alarms).toHaveLength(heard);
    });

    test.each([
      [", and once", false, 7],
      [", also when it began long ago", true, 30],
    ])("at the end of a long journal is heard before the rest is read%s", async (_, isOld, limit) => {
      if (isOld) {
        await read();
        vi.spyOn(Date, "now").mockReturnValue(now + 600_000);
        await restart();
        watch();
      }
      // 500 records and the fire fill all but eleven of the 512 places. Read from the oldest on,
      // the fire would come last, so the newest are read first when so many are waiting.
      record(...Array.from({ length: 500 }, () => "0C 0000 at 00"), "26 0303 at 11");
      let heardAfter = 0;
      const before = site.requests.length;
      controller.services.accessGate.eventTransmiter.on("AGW_FIRE_ALARM", () => {
        // Counts the requests that had gone out when the alarm was raised. The rest of the journal
        // is still read afterwards, which the 501 rows show.
        heardAfter = site.requests.length - before;
      });
      await read();
      expect(heardAfter).toBeLessThan(limit);
      expect([controller.fireState, alarms, await journal()]).toMatchObject([
        1,
        { length: 1 },
        { length: 501 },
      ]);
    });

    test("from before the controller was switched on raises no alarm, however often it is read", async () => {
      await read();
      record("26 0303 at 11");
      vi.spyOn(Date, "now").mockReturnValue(now + 600_000);
      await controller.switchState(0);
      await controller.switchState(1);
      await read();
      // The pointer is set back to 0 so that the old record is read once more by a new server. The
      // door is in a fire, and its state says so, but what began before it was switched on is no
      // news.
      await models.Controller.setReadEventPointer(controller.props.id, 0);
      await restart();
      watch();
      await read();
      expect([controller.fireState, alarms]).toEqual([1, []]);
    });

    const [on, off, restarted] = ["26 0303", "26 0002", "14 0000"];

    /** What the door tells while the server is away for ten minutes. Answers how many alarms it raises afterwards. */
    async function tellLater(...records: string[]): Promise<number> {
      record(...records);
      // Each call adds another ten minutes. A second call without records thus checks that a
      // further restart doesn't raise the same alarm again.
      vi.spyOn(Date, "now").mockReturnValue(Date.now() + 600_000);
      await restart();
      watch();
      // Four reads, as one isn't enough to show that the alarm isn't repeated, and a long journal
      // can need more than one.
      for (let reading = 0; reading < 4; reading++) await read();
      return alarms.length;
    }

    test.each([
      ["that has never told anything", [], [`${on} at 11`], 1],
      ["that was out of evacuation", [`${on} at 01`, `${off} at 02`], [`${on} at 11`], 1],
      ["that has restarted in it", [], [`${on} at 11`, `${restarted} at 12`, `${on} at 12`], 1],
      ["that is out of it again", [], [`${on} at 11`, `${off} at 12`], 0],
      ["that was in it before", [`${on} at 01`], [`${restarted} at 12`, `${on} at 12`], 0],
      ["that was told of another one", ["26 0901 at 01"], [`${off} at 10`, `${on} at 11`], 1],
    ])("that began while the server was away is heard at a door %s", async (_, known, news, heard) => {
      record(...known);
      await read();
      // With the second read the door has also been told how far we are, so the restart finds both
      // sides in agreement.
      await read();
      expect(await tellLater(...news)).toBe(heard);
      expect(await tellLater(), "after the next restart").toBe(0);
    });

    test.each([
      ["of a door that the server knows is heard", true, 1],
      ["of a new door isn't", false, 0],
    ])("in a long journal %s, though the server restarts in the middle", async (_, isKnown, heard) => {
      if (isKnown) await read();
      record(`${on} at 01`, ...Array.from({ length: 400 }, () => "0C 0000 at 02"));
      vi.spyOn(Date, "now").mockReturnValue(now + 600_000);
      await restart();
      site.fault("late", { times: 30, ms: 0 });
      // The line breaks after some answers, in the middle of 401 records. The two bounds below
      // make sure of that: more than 200 rows are stored, but not all of them. The fire is the
      // oldest record, and whether it is news must outlive the restart.
      site.fault("broken");
      await read();
      expect((await journal()).length).toBeGreaterThan(200);
      expect((await journal()).length).toBeLessThan(401);
      expect(await tellLater()).toBe(heard);
      expect(await journal()).toHaveLength(401);
    });

    test("that a door has told of before it was switched on, or put into the system, is no news", async () => {
      await read();
      await controller.switchState(0);
      await controller.switchState(1);
      expect(await tellLater(`${on} at 11`)).toBe(0);
    });

    // The date and the elapsed time go on together here. If one stood still, the door would seem
    // to have had its clock changed.
    function pass(seconds: number): void {
      vi.spyOn(Date, "now").mockReturnValue(Date.now() + seconds * 1000);
      vi.spyOn(performance, "now").mockReturnValue(performance.now() + seconds * 1000);
    }

    /** A second later. Answers how many alarms there have been. */
    async function visit(): Promise<number> {
      pass(1);
      await syncGenericInfoTask(controller, bus, false);
      await read();
      return alarms.length;
    }

    // Stamps alone can't tell which came first. With a clock 30 s ahead, a fire that began 8 s
    // before the door was switched on is stamped 22 s after it. With one 8 s ahead both fall on
    // the same second, and with one 30 s behind a new fire looks older than the switching.
    test.each([0, 8, 30, -30])(
      "is one that has begun since the controller was switched on, with a clock that is %i s ahead",
      async (ahead) => {
        const door = site.controller(DOOR);
        await read();
        await controller.props.timeZoneCheck();
        await writeCurrentTime(DOOR, bus.header, now + ahead * 1000, bus.line);
        await controller.switchState(0);
        door.fire(true);
        pass(5);
        door.fire(false);
        pass(3);
        await controller.switchState(1);
        expect(await visit(), "a test").toBe(0);

        await controller.switchState(0);
        await writeCurrentTime(DOOR, bus.header, Date.now() + ahead * 1000, bus.line);
        door.fire(true);
        pass(15);
        await controller.switchState(1);
        // Its passport tells of news, too, and can come before its clock.
        await read();
        expect([await visit(), await visit(), controller.fireState], "an open wire").toEqual([0, 0, 1]);

        door.fire(false);
        await controller.switchState(0);
        await writeCurrentTime(DOOR, bus.header, Date.now() + ahead * 1000, bus.line);
        await controller.switchState(1);
        door.fire(true);
        door.fire(false);
        // This fire begins and ends right after the door was switched on, with no time passing
        // between. It counts as new, so an equal second must not be taken for an earlier one.
        expect(await visit(), "a fire in the same second").toBe(1);
      },
    );

    test("is heard at a door that was switched on and has lost its power and its clock since", async () => {
      await read();
      await controller.switchState(0);
      await controller.switchState(1);
      pass(5);
      // Without its clock the door stamps the fire with a time far before the moment it was
      // switched on. The restart in front of it shows that the stamp means nothing, and the alarm
      // is raised.
      loseClock(site.controller(DOOR));
      site.controller(DOOR).restart();
      site.controller(DOOR).fire(true);
      expect(await visit()).toBe(1);
    });

    test("that is over before the server has heard of the door since it was switched on raises no alarm", async () => {
      await read();
      await controller.switchState(0);
      record(`${on} at 11`, `${off} at 16`);
      await controller.switchState(1);
      vi.spyOn(Date, "now").mockReturnValue(now + 20_000);
      await restart();
      watch();
      await read();
      expect(alarms).toEqual([]);
    });

    test.each([
      ["is over with the last one", 10_000, 0],
      ["is a new one after that", 25_000, 1],
    ])("that was over before its line was back %s", async (_, sinceEnd, heard) => {
      await read();
      models.Evacuation.end();
      record(`${on} at 11`, `${off} at 16`);
      vi.spyOn(Date, "now").mockReturnValue(now + 20_000);
      const clock = performance.now();
      // By the date it is 9:30:30, so the fire began 19 s ago. If the last evacuation ended 10 s
      // ago, this fire had begun before that end and is covered by it. If it ended 25 s ago, the
      // fire began 6 s later and is a new one.
      vi.spyOn(performance, "now").mockReturnValue(clock + sinceEnd);
      await read();
      expect(alarms).toHaveLength(heard);
    });

    test("that was over before the server restarted is over with the last one, too", async () => {
      await read();
      const { Evacuation } = models;
      Evacuation.end([controller.props.device]);
      // The end is stored first and then forgotten, as when the server goes. `load` has to bring
      // it back before the controller is restarted and reads the fire.
      await Evacuation.store();
      Evacuation.endedAt = undefined;
      record(`${on} at 11`, `${off} at 16`);
      vi.spyOn(Date, "now").mockReturnValue(now + 20_000);
      await Evacuation.load();
      await restart();
      watch();
      await read();
      expect(alarms).toEqual([]);
      // Leaves nothing pending for this door in the models, which the next tests use as well.
      Evacuation.acknowledgeEnd(controller.props.device);
    });

    test("that a new server hears isn't raised again by the next one, however soon this one is killed", async () => {
      record(`${on} at 11`);
      vi.spyOn(Date, "now").mockReturnValue(now + 20_000);
      await syncEventsThread(controller, bus);
      expect(alarms).toHaveLength(1);
      // Waits until the place that was read is stored, and not for all other work. This is the
      // least the next server needs to know that the alarm was raised.
      await controller.journal.storeRead();
      await restart();
      watch();
      await read();
      expect(alarms).toEqual([]);
    });

    test("is heard by the next server though this one was to read the whole journal anew", async () => {
      record("0C 0000 at 10");
      await read();
      controller.journal.readPast();
      await controller.journal.storeRead();
      await restart();
      watch();
      record(`${on} at 11`);
      await read();
      expect(alarms).toHaveLength(1);
    });

    test("that is heard late hides no record before it whose card isn't known yet", async () => {
      site.controller(DOOR).put(CARD);
      record("10 00C0 at 11");
      const write = bus.line.write.bind(bus.line);
      let answers = 0;
      vi.spyOn(bus.line, "write").mockImplementation(async (...request) => {
        const [bank, block] = readFrame(Buffer.from(request[0] as Uint8Array))?.payload ?? [];
        // The count goes down for requests about cards alone. It starts at 0, so none of them is
        // answered; set to 1, the next one is, and those behind it fail again.
        if (bank !== 0 || block !== 0xa0 || answers-- > 0) return write(...request);
        return { status: "ERROR_TIMEOUT", message: "No answer" };
      });
      await read();
      vi.spyOn(Date, "now").mockReturnValue(now + 20_000);
      record("10 00D0 at 12", `${on} at 13`);
      controller.setOnlineState();
      answers = 1;
      await read();
      vi.mocked(bus.line.write).mockRestore();
      await restart();
      await read();
      // The first passage was left without its card when the line failed, and the fire behind it
      // was heard. Had the place moved on to the fire, the new server would begin there, and the
      // two passages would be lost.
      expect((await journal()).map(([type]) => type)).toEqual([8, 8, 21]);
    });

    test("is heard right after a power cut that has ended the last evacuation of its door", async () => {
      await evacuateAndEnd();
      record(`${restarted} at 11`, `${on} at 13`);
      await read();
      expect(alarms).toHaveLength(1);
    });

    test("isn't raised again by an input that is still closed when its door restarts", async () => {
      site.controller(DOOR).fire(true);
      await read();
      for (let restarts = 0; restarts < 2; restarts++) {
        await badgeAMinuteLater(1);
        site.controller(DOOR).restart();
        await read();
        expect([alarms, controller.fireState]).toMatchObject([{ length: 1 }, 1]);
      }
      // Then the newest records are read first, or the ring has gone round.
      for (const badges of [150, ring().length / 16]) {
        loseLine();
        await badgeAMinuteLater(badges);
        site.controller(DOOR).restart();
        await read();
        expect(alarms).toHaveLength(1);
      }
      // Unless nobody has ended that fire: the other doors can have restarted, too.
      models.Evacuation.begin([controller.props.device]);
      await badgeAMinuteLater(1);
      site.controller(DOOR).restart();
      await read();
      expect(alarms).toHaveLength(2);
      await badgeAMinuteLater(1);
      site.controller(DOOR).restart();
      expect(await tellLater()).toBe(1);
      models.Evacuation.end();
      models.Evacuation.acknowledgeEnd(controller.props.device);
    });

    test("is heard after a restart with a closed input, though the clock was an hour ahead then", async () => {
      record("26 0303 at 09");
      await read();
      // The restart is stamped 10:30, an hour ahead of the others. The records behind it have
      // earlier stamps, 9:30:10 and 9:30:11, and must still count as later: their order in the
      // ring decides.
      record("14 0000 05171030 00", "26 0303 05171030 01");
      await read();
      expect(alarms).toHaveLength(1);
      record("26 0002 at 10", "26 0303 at 11");
      await read();
      expect(alarms).toHaveLength(2);
    });

    test("is heard after the clocks were set back, too", async () => {
      await read();
      record("26 0303 at 09", "26 0002 at 10");
      await read();
      vi.spyOn(Date, "now").mockReturnValue(now - 3_600_000);
      record("26 0303 05170830 10");
      await read();
      expect(alarms).toHaveLength(2);
    });

    test("is heard before the controller's clock has followed the server's", async () => {
      await read();
      // The time of the door counts as just read, so it isn't asked for again at once. After the
      // jump of the server the record at 9:30:11 looks an hour old, and mustn't be dropped as an
      // old fire.
      Object.assign(controller.time ?? {}, { readAt: performance.now() });
      vi.spyOn(Date, "now").mockReturnValue(now + 3_600_000);
      await read();
      record("26 0303 at 11");
      await read();
      expect(alarms).toHaveLength(1);
    });

    test.each(["05120930", "05220930"])(
      "is heard though the clocks have jumped, to %s at its time",
      async (time) => {
        await read();
        record(`26 0303 ${time} 10`);
        await read();
        await read();
        await read();
        expect(alarms).toHaveLength(1);
      },
    );

    test("is heard each time that a door has lost its power and its clock, and finds its input closed", async () => {
      await read();
      for (let fires = 1; fires <= 2; fires++) {
        // The second time it is still the same fire.
        for (let powerCuts = 0; powerCuts < 2; powerCuts++) {
          // Both power cuts write the same bytes, with the stamps of a clock that starts anew.
          // Neither the content nor the time can tell a new fire from the old one; the end in
          // between does, so there is one alarm for each round.
          record("14 0000 01010000 00", "26 0303 01010000 00");
          for (let visits = 0; visits < 3; visits++) await read();
          expect(alarms).toHaveLength(fires);
        }
        record("26 0002 01010000 10");
        await read();
      }
    });

    test("of long ago isn't heard when a false answer leads to its record", async () => {
      record("26 0303 05120930 10", "26 0002 05120930 20", "0C 0000 at 11");
      registers().writeUInt16BE(0, 8);
      await read();
      // The false pointer shows the fire of 12 May without its end, which is in the next record.
      // Taken for the present state, it would raise an alarm five days late.
      registers().writeUInt16BE(8, 8);
      await read();
      registers().writeUInt16BE(0, 8);
      await read();
      await read();
      expect(alarms).toEqual([]);
    });

    test("raises one alarm, although a load of the database has its record read again", async () => {
      record("26 0303 at 09", "26 0002 at 10");
      await read();
      await models.Controller.setReadEventPointer(controller.props.id, 0);
      // The gateway stays the same, and so does the listener on it, which is why `watch` isn't
      // called. Both alarms are counted in one list.
      await restart(controller.services.accessGate);
      await read();
      expect(alarms).toHaveLength(1);
      record("26 0303 at 11");
      await read();
      expect(alarms).toHaveLength(2);
    });

    test("whose end the ring has lost, since the door went round it without us, is over, and hides no new one", async () => {
      site.controller(DOOR).fire(true);
      await read();
      loseLine();
      site.controller(DOOR).fire(false);
      // 256 badges write 512 records, one for each place in the ring, over the end of the fire.
      // The state can then come from nothing in the journal, and has to be asked of the door.
      await badgeAMinuteLater(ring().length / 16);
      await read();
      expect(controller).toMatchObject({ fireState: 0, modes: { fire: false } });
      site.controller(DOOR).fire(true);
      await read();
      expect(alarms).toHaveLength(2);
      site.controller(DOOR).fire(false);
      await read();
      await restart();
      expect(controller.fireState).toBe(0);
    });

    test.each([
      [["26 0303 at 11"], 1],
      [["26 0303 at 11", "26 0002 at 12"], 0],
      [["26 0901 at 11", "14 0000 at 12", "0C 0000 at 13"], 0],
    ])("outlives a restart of the server, unless %j told of its end: %i", async (records, fireState) => {
      // Evacuation ends with an "off" or with a restart of the door. In the last case a plain
      // record comes after the restart, so the state can't be taken from the newest record alone.
      record(...records);
      await read();
      await restart();
      expect(controller).toMatchObject({ fireState, modes: { fire: fireState === 1 } });
    });
  });

  test("a door that only its own sensors still hold open is known as such after a restart", async () => {
    await open();
    await evacuateAndEnd();
    await read();
    // The evacuation is over for us, yet the door hasn't said that it has left it. That leaves its
    // own input as the cause, and the new server has to come to the same result from what is
    // stored.
    const held = { isHeldByInput: true, isEvacuated: false };
    expect(controller).toMatchObject(held);
    await restart();
    expect(controller).toMatchObject(held);
  });

  test("a door that somebody else evacuates isn't held by its own sensors", async () => {
    await open();
    await evacuateAndEnd();
    // The "off" comes first, so the input no longer holds the door. The 0901 behind it is an
    // evacuation from elsewhere.
    for (const told of ["26 0000 at 12", "26 0901 at 13"]) {
      record(told);
      await read();
    }
    await read();
    expect(controller).toMatchObject({ isHeldByInput: false, isEvacuated: true });
  });

  test("a fire that a read-back brings is counted, and never taken for a present one", async () => {
    await open();
    // Another server has read these.
    record("26 0002 at 09", "26 0901 at 10", "26 0303 at 11");
    // Copies the write pointer over the read pointer in the registers. The door now says that its
    // first three records, up to byte 24, were read, and a new server starts behind them.
    registers().copyWithin(0x0a, 0x08, 0x0a);
    record("0C 0000 at 12");
    await read();
    expect(controller.fireState).toBe(0);

    const { id } = controller.props;
    controller.journal.readPast();
    // It breaks off behind the part of the ring that was never written.
    site.fault("late", { times: 5, ms: 0 });
    site.fault("broken");
    await read();
    // Four records of eight bytes end at 32. The report keeps this place, since the fires before
    // it are old ones, and the read that broke off is continued by another server.
    expect(await models.FireReport.table.findOne({ controllerId: id })).toMatchObject({ pastEnd: 32 });
    await restart();
    await read();
    expect([controller.fireState, (await journal()).length]).toEqual([0, 4]);
    const rows = reported.filter(([, key]) => key === "FIRE_EVENT_INFO");
    // The three records of type 26 are counted as historical and reported in one line, though they
    // came home through two servers. The state stays 0 until a record behind byte 32 tells of a
    // fire.
    expect(rows).toEqual([["FIRE_EVENT", "FIRE_EVENT_INFO", expect.stringContaining("HISTORICAL: [3]")]]);
    await restart();
    expect(controller.fireState).toBe(0);
    record("26 0901 at 13");
    await read();
    expect(controller.fireState).toBe(1);
  });

  test("a controller that has restarted is out of evacuation, and has to be told again", async () => {
    await open();
    site.controller(DOOR).fire(true);
    // The restart is written after the fire began. The door has forgotten that it was told to
    // open, so the order to do so is pending again.
    record("14 0000 at 11");
    await read();
    expect(controller).toMatchObject({ fireState: 0, fireOnPending: true });
  });

  describe("what can't be stored", () => {
    test("is stored later, and handed on once", async () => {
      await open();
      vi.spyOn(models.ControllerEvent, "pushBatch").mockResolvedValueOnce(failure("ERROR", "No database"));
      site.controller(DOOR).badge(CARD, "in");
      record("55 00 3D2B1A000000");
      await syncEventsThread(controller, bus);
      // A failure of the database is no failure of the line: the controller stays online. The
      // pointer isn't noted, and the gateway gets nothing that our tables don't have.
      expect([controller.status, controller.info.readEventPointer, pushed]).toEqual([
        "ONLINE",
        undefined,
        [],
      ]);
      record("02 0000 at 10");
      await read();
      expect(await journal()).toEqual(
        [29, 1, 29, 1].map((type, index) => [type, index < 2 ? CARD : "0000001A2B3D"]),
      );
      expect(pushed.map(({ code }) => code)).toEqual([CARD, "0000001A2B3D"]);
    });

    test("while others are being stored waits for its turn, however many records that are", async () => {
      await open();
      // Until then some could be there already, and are stored apart.
      for (let visit = 0; visit < 2; visit++) {
        await badgeAMinuteLater(1);
        await read();
      }
      const { connection } = models;
      const transaction = connection.transaction.bind(connection);
      // The first transaction is done but doesn't return before 751 more badges were read. No
      // batch is larger than 250 badges, or 500 records, so the ring of 512 doesn't overflow
      // between two reads.
      vi.spyOn(connection, "transaction").mockImplementationOnce(async (work) => {
        const stored = await transaction(work);
        for (const badges of [1, 250, 250, 250]) {
          await badgeAMinuteLater(badges);
          await syncEventsThread(controller, bus);
        }
        return stored;
      });
      await badgeAMinuteLater(1);
      await read();
      // 2 badges before, 1 that starts the transaction and 1 + 3 * 250 during it make 754. Each
      // gives two rows and one event.
      expect([await journal(), pushed]).toMatchObject([{ length: 2 * 754 }, { length: 754 }]);
    });

    test("for all we know, but was, isn't stored twice", async () => {
      await open();
      const { connection } = models;
      const transaction = connection.transaction.bind(connection);
      vi.spyOn(connection, "transaction").mockImplementationOnce(async (work) => {
        // The rows are in the tables, but the caller hears of a failure and tries again. The
        // second attempt has to find them there, and the event is still handed on, once.
        await transaction(work);
        throw new Error("The connection was lost before the answer");
      });
      site.controller(DOOR).badge(CARD, "in");
      await read();
      expect([await journal(), pushed]).toMatchObject([{ length: 2 }, { length: 1 }]);
    });

    test("for its own sake is left out, and holds up nothing behind it", async () => {
      await open();
      record("0C 0000 at 10", "0E 0000 at 10", "22 0000 at 10");
      const { ControllerEvent } = models;
      vi.spyOn(ControllerEvent, "pushBatch").mockResolvedValueOnce(failure("ERROR_INVALID_DATA", "type"));
      // When the batch is refused for its data, its records are checked one by one. The first is
      // fine, the second isn't, and the mock answers for no more than these two.
      vi.spyOn(ControllerEvent, "refusalOf").mockResolvedValueOnce(undefined).mockResolvedValueOnce("type");
      await read();
      expect((await journal()).map(([type]) => type)).toEqual([6, 18]);
      expect(reported.map(([, key]) => key)).toEqual(["EVENT_UNPACK_ERROR"]);
      // Three records of eight bytes: the place moves past the refused one, too. If it stayed
      // there, the journal would be stuck at this record.
      expect(controller.info.readEventPointer).toBe(24);
    });
  });

  test("a record that the converter answers with an error is passed over after three of them, and no other one", async () => {
    await open();
    record(...Array.from({ length: 14 }, () => "0C 0000 at 10"));
    site.controller(DOOR).fire(true);
    // Byte 40 is the sixth record. The five before it are stored by the first read, and nothing
    // behind it, not even the fire, while it may still be readable.
    site.controller(DOOR).spoiltRecords.add(5 * 8);
    const reads = async () => {
      await read();
      return [(await journal()).length, controller.status, controller.fireState];
    };
    expect(await reads()).toEqual([5, "ONLINE", 0]);
    const write = bus.line.write.bind(bus.line);
    const silence = vi.spyOn(bus.line, "write").mockImplementation(async (...request) => {
      const isPointer = readFrame(Buffer.from(request[0] as Uint8Array))?.payload?.[1] === 0xd0;
      return isPointer ? write(...request) : { status: "ERROR_TIMEOUT", message: "No answer" };
    });
    // A door that doesn't answer says nothing about the record. These three visits don't count, or
    // the record would be given up for a bad line.
    for (let visit = 0; visit < 3; visit++) expect(await reads()).toEqual([5, "WAIT_REPAIR", 0]);
    silence.mockRestore();
    controller.setOnlineState();
    expect(await reads()).toEqual([5, "ONLINE", 0]);
    // Two errors came from the reads above, and this is the third. 14 records and the fire are 15,
    // less the one passed over.
    expect(await reads()).toEqual([14, "ONLINE", 1]);
    expect(reported.map(([, , details]) => details)).toContainEqual(expect.stringContaining("record at 40"));
  });

  test("a controller that hands out fewer records than it is asked for is asked for the others", async () => {
    await open();
    record(...Array.from({ length: 14 }, () => "0C 0000 at 10"));
    const write = bus.line.write.bind(bus.line);
    vi.spyOn(bus.line, "write").mockImplementation(async (...request) => {
      const frame = readFrame(Buffer.from(request[0] as Uint8Array));
      const [bank, block] = frame.payload;
      if (bank !== 2 || block !== 0xa0) return write(...request);
      const from = frame.payload.readUInt16BE(3);
      // Answers with two records, whatever was asked for. The reader must go on behind what it
      // really got; if it went on by the length it had asked for, twelve of the fourteen could be
      // skipped.
      const answer = [frame.payload.subarray(0, 2), ring().subarray(from, from + 16)];
      return { status: "OK", message: "", payload: replyFrame(frame, Buffer.concat(answer)) };
    });
    await read();
    expect(await journal()).toHaveLength(14);
  });

  test("the holder of a card with a long number is known by the cell of the card", async () => {
    await open();
    const cards = ["112233445566", "AABBCCDDEEFF"];
    const { data } = await models.Identifier.createIdentifier({ number: "112233445566", active: 1 });
    const { id: identifierId } = data as { id: number };
    // `put` answers the cell as a count of eight bytes, so the place in bytes is 8 times that.
    // Both cards are put into the door, but only the first one's place is noted in our tables.
    const [memoryFrom = 0] = cards.map((card) => 8 * site.controller(DOOR).put(card));
    const place = { controllerId: controller.props.id, identifierId };
    await models.ControllerMemory.createOrUpdateIdentifier({
      ...place,
      memoryFrom,
      memoryTo: memoryFrom + 7,
    });
    for (const card of cards) site.controller(DOOR).badge(card, "in");
    await read();
    // The door tells the last three bytes of a number. For the first card the noted cell leads to
    // the full number, for the second all that is known is DDEEFF, filled up with zeros.
    expect(pushed.map(({ code }) => code)).toEqual(["112233445566", "000000DDEEFF"]);
  });

  test("a card with a long number is known also when it has left its cell since, unless it can be another one", async () => {
    await open();
    const cards = ["112233445577", "1122334455AA", "2222334455AA"];
    for (const number of cards) await models.Identifier.createIdentifier({ number, active: 1 });
    for (const card of [...cards, CARD]) {
      site.controller(DOOR).put(card);
      site.controller(DOOR).badge(card, "in");
    }
    await read();
    // No cell is noted in our tables here, so the ending has to do. 445577 belongs to one known
    // card. 4455AA is the end of two, and it isn't guessed which one was there.
    expect(pushed.map(({ code }) => code)).toEqual(["112233445577", "0000004455AA", "0000004455AA", CARD]);
  });

  test("a false reading of the write pointer doubles nothing", async () => {
    await open();
    for (let minute = 0; minute < 3; minute++) {
      await badgeAMinuteLater(100);
      await read();
    }
    expect(await journal()).toHaveLength(600);
    const pointer = writePointer();
    const write = bus.line.write.bind(bus.line);
    const falsify = (times: number) =>
      vi.spyOn(bus.line, "write").mockImplementation(async (...request) => {
        // The pointer is false for as many exchanges as given, and right again after each. 400
        // bytes back is 50 records.
        if (times-- > 0) registers().writeUInt16BE(pointer - 400, 8);
        const reply = await write(...request);
        registers().writeUInt16BE(pointer, 8);
        return reply;
      });
    falsify(1);
    await read();
    // 600 records are 4800 bytes, so the pointer stands at 4800 - 4096 = 704. One false reading of
    // 304 isn't believed, as the second one differs.
    expect(controller.journal.next).toBe(pointer);
    // Now the second reading says the same.
    falsify(2);
    await read();
    // Two equal readings are believed, so the place goes back to 304. The read after that gets the
    // 50 records again, which must be found in the tables and not stored twice.
    expect(controller.journal.next).toBe(pointer - 400);
    await read();
    expect(controller.journal.next).toBe(pointer);
    expect(await journal()).toHaveLength(600);
  });

  describe("the place up to which a journal is read", () => {
    test("outlives a restart, whatever the controller says", async () => {
      await open();
      record("0C 0000 at 10", "0C 0000 at 11");
      await read();
      await read();
      expect(registers().readUInt16BE(10)).toBe(16);
      // The door now claims that nothing was read. Our own stored place counts, or the two records
      // would come home a second time.
      registers().writeUInt16BE(0, 10);
      await restart();
      record("0E 0000 at 12");
      await read();
      await read();
      expect((await journal()).map(([type]) => type)).toEqual([6, 6, 7]);
      expect(registers().readUInt16BE(10)).toBe(24);
    });

    test("differs from the controller's own only once that was told, and until it is told anew", async () => {
      const mismatches = () =>
        reported.filter(([, key]) => key === "EVENT_READ_POINTER_MISMATCH").map(([, , details]) => details);
      await open();
      record("0C 0000 at 10", "0C 0000 at 11");
      await read();
      await read();
      // Another record was read, and the server ended before it told so.
      record("0C 0000 at 12");
      await read();
      await restart();
      await read();
      record("0C 0000 at 13");
      await read();
      controller.maintenance = clearMemoryKeepSettings(controller);
      expect(isOk(await controller.maintenance(controller, bus))).toBe(true);
      await read();
      await read();
      expect(mismatches()).toEqual([]);
      registers().writeUInt16BE(8, 10);
      await read();
      await read();
      // The clear has set the place to 0, and the door was told so. The 8 was written by somebody
      // else, which is the one case in this test that is worth a report. It comes once, though two
      // reads see it.
      expect(mismatches()).toEqual([" S/N: [4682] CONTROLLER: [8] CONFIRMED: [0]"]);
    });

    test("is found again when the object before has read on", async () => {
      await open();
      const resume = holdTransactions();
      record("0C 0000 at 10");
      await syncEventsThread(controller, bus);
      // The controller isn't told of what our tables don't have.
      await syncEventsThread(controller, bus);
      expect(registers().readUInt16BE(10)).toBe(0);
      // The work belongs to the object that is about to be replaced, so it has to be kept before
      // the restart. It ends after the new controller has been built from tables without that
      // record.
      const { work } = controller.journal.store;
      await restart();
      resume();
      await work;
      record("0E 0000 at 11");
      await read();
      expect((await journal()).map(([type]) => type)).toEqual([6, 7]);
      expect(pushed.map(({ type }) => type.code)).toEqual([6, 7]);
    });

    test("stays before a card whose record has no time yet, should the server end", async () => {
      await open();
      record("0C 0000 at 10", "55 00 3C2B1A000000");
      await read();
      await restart();
      record("03 0000 at 11");
      await read();
      // The stored place stays before record 55, at 8. The new server reads the number again and
      // gives it the time of the passage; had the place been 16, the passage would have no card.
      expect(await journal()).toEqual([[6, "000000000000"], ...[29, 1].map((type) => [type, CARD])]);
    });

    test("follows the ring to its beginning, and stays before what failed", async () => {
      await open();
      // 4080 leaves room for two records at the end of the ring. Of the 30 that follow, 28 are
      // written from the beginning on, which makes the last place 28 * 8 = 224.
      registers().writeUInt16BE(4080, 8);
      registers().writeUInt16BE(4080, 10);
      await read();
      record(...Array.from({ length: 30 }, (_, second) => `0C 0000 at ${String(second).padStart(2, "0")}`));
      // The second exchange is the first that reads the journal.
      const write = bus.line.write.bind(bus.line);
      let exchanges = 0;
      vi.spyOn(bus.line, "write").mockImplementation((...request) => {
        if (++exchanges === 2) site.fault("broken");
        return write(...request);
      });
      await read();
      expect([controller.status, await journal()]).toEqual(["WAIT_REPAIR", []]);
      controller.setOnlineState();
      await read();
      expect(await journal()).toHaveLength(30);
      expect(controller.info).toMatchObject({ readEventPointer: 28 * 8, writeEventPointer: 28 * 8 });
      await read();
      const before = site.requests.length;
      expect(await read()).toMatchObject({ status: "ERROR_NOT_READY" });
      // When there is nothing new, one request for the pointers is all that goes out.
      expect(site.requests.length - before).toBe(1);
    });

    test.each([
      ["as many records as the ring holds", 256],
      ["more of them", 300],
    ])("is passed by who writes %s, and the whole ring comes home", async (_, badges) => {
      await open();
      site.controller(DOOR).badge(CARD, "in");
      await read();
      for (const isServerNew of [false, true]) {
        const before = (await journal()).length;
        await badgeAMinuteLater(badges);
        if (isServerNew) await restart();
        else {
          controller.setOfflineState(true);
          controller.setOnlineState();
        }
        await read();
        // 256 badges move the pointer by 4096 bytes, back to where it was, so it looks as if
        // nothing had happened. With 300 it has moved by 704, and 88 records are lost. Either way
        // 512 are in the ring, and all of them are new.
        expect((await journal()).length - before).toBe(512);
      }
      const losses = reported.filter(([, key]) => key === "CONTROLLER_PULL_EVENT_ERROR");
      expect(losses).toHaveLength(2);
    });

    test.each([
      ["", false],
      [", also after a restart", true],
    ])("has whoever passes while the whole ring comes home only once%s", async (_, isServerNew) => {
      await open();
      site.controller(DOOR).badge(CARD, "in");
      await read();
      await badgeAMinuteLater(256);
      // Makes the next read take the whole ring, as after a time away in which the pointer could
      // have gone round.
      controller.journal.wasAway = true;
      const write = bus.line.write.bind(bus.line);
      let exchanges = 0;
      // The third one reads the oldest records, or what has taken their cells by then.
      vi.spyOn(bus.line, "write").mockImplementation((...request) => {
        if (++exchanges === 3) record("0C 0000 at 50", "0E 0000 at 51");
        return write(...request);
      });
      await read();
      if (isServerNew) await restart();
      await read();
      const types = (await journal()).map(([type]) => type);
      expect(types.filter((type) => type === 6 || type === 7)).toEqual([6, 7]);
      record("0C 0000 at 52");
      await read();
      // A new record of the same type is stored: what keeps the two from being doubled doesn't
      // swallow those that come later.
      expect((await journal()).filter(([type]) => type === 6)).toHaveLength(2);
    });

    test("is known after more than a year in which nobody has passed", async () => {
      await open();
      site.controller(DOOR).badge(CARD, "in");
      await read();
      // A stamp without a year would now fit a later one. The old badge could be taken for a new
      // passage, stored again and handed on.
      vi.spyOn(Date, "now").mockReturnValue(now + 400 * 86_400_000);
      await restart();
      await read();
      expect([await journal(), pushed]).toMatchObject([{ length: 2 }, { length: 0 }]);
    });

    test("is the controller's own after it was deleted and added again, and no passage is recorded twice", async () => {
      await open();
      site.controller(DOOR).badge(CARD, "in");
      await read();
      const former = await models.Controller.table.findOne();
      if (!former) throw new Error("There is no controller");
      // The passage as the gateway has noted it, under the id of the controller that is deleted
      // next. The new row gets another id, so the passage has to be recognised by the card, the
      // direction and the time.
      const passage = { number: 0x1a2b3c, direction: 0, type: 1, time: pushed[0]?.time, cntrlId: former.id };
      await models.AccessGateWayEvent.push(passage);
      await models.Controller.delete(former.id);
      const { id, ...fields } = former;
      site.controller(DOOR).badge(CARD, "out");
      record("0C 0000 at 11");
      await load(await models.Controller.table.insert({ ...fields, readEventPointer: null }));
      await read();
      expect((await journal()).map(([type]) => type)).toEqual([29, 1, 29, 1, 6]);
      // The journal is stored completely for the new controller, but the first passage isn't
      // handed on again.
      expect(pushed.map(({ type }) => type.code)).toEqual([1, 6]);
    });

    test("is the oldest record after a load that doesn't know it", async () => {
      await open();
      record("0C 0000 at 10", "0C 0000 at 11", "0C 0000 at 12");
      await read();
      await read();
      // The tables are from before the last two, and the controller has been told that we have all.
      const [first] = await models.ControllerEvent.table.find();
      // Leaves the first row alone. The whole ring is then read, and the two others are added
      // without doubling the first.
      await models.ControllerEvent.table.delete({ id: { [Op.ne]: first?.id } });
      await models.Controller.table.update({ readEventPointer: WHOLE_JOURNAL }, { id: controller.props.id });
      await restart();
      await read();
      expect(await journal()).toHaveLength(3);
      expect(controller.info.readEventPointer).toBe(writePointer());
    });

    test("can be moved, after all that was read before", async () => {
      await open();
      const resume = holdTransactions();
      record("0C 0000 at 10", "0C 0000 at 11");
      await syncEventsThread(controller, bus);
      ring().fill(0xff);
      registers().fill(0, 8, 12);
      // The move is ordered while two records still wait for the database. It has to queue behind
      // them, or their place, 16, would be stored after it, and the record written at 0 would be
      // passed over.
      controller.journal.saveEventReadPointer(0);
      record("0E 0000 at 12");
      resume();
      await read();
      expect((await journal()).map(([type]) => type)).toEqual([6, 6, 7]);
      expect(controller.info.readEventPointer).toBe(8);
    });

    test("isn't moved by a clear before whoever has passed meanwhile is home", async () => {
      await open();
      site.controller(DOOR).put(CARD);
      await read();
      const write = bus.line.write.bind(bus.line);
      // The first exchange of the clear tells that nothing is missing yet.
      vi.spyOn(bus.line, "write").mockImplementationOnce(async (...request) => {
        const reply = await write(...request);
        site.controller(DOOR).badge(CARD, "in");
        return reply;
      });
      controller.maintenance = clearMemoryKeepSettings(controller);
      // Somebody passed after the first look at the pointers. The clear would destroy that record,
      // so it gives up and leaves the ring as it was; after a read it can be repeated.
      expect(await controller.maintenance(controller, bus)).toMatchObject({ status: "ERROR_NOT_READY" });
      await read();
      expect(isOk(await controller.maintenance(controller, bus))).toBe(true);
      expect((await journal()).map(([type]) => type)).toEqual([29, 2]);
    });

    test("isn't sought in what a clear has left empty", async () => {
      await open();
      await models.Controller.setReadEventPointer(controller.props.id, 2048);
      record("0C 0000 at 10");
      const before = site.requests.length;
      await read();
      expect(await journal()).toHaveLength(1);
      expect(controller.info.readEventPointer).toBe(8);
      // The stored place, 2048, lies in the empty part of the ring. Reading on from there to find
      // the record would take many requests, and the pointer would end in the wrong place.
      expect(site.requests.length - before).toBeLessThan(8);
    });
  });

  test.each([
    [0x0000, {}, 0],
    [0x00c0 + 80, {}, 10],
    [0x00c0 + 80, { x2: true }, 20],
    [0xffff, {}, 512 - 24],
  ])("with the card pointer at %i and %o there are %i cards", async (pointer, options, quantity) => {
    await open(options);
    // The two bytes before the first cell, at 0xbe, tell where the cards end. 80 bytes behind 0xc0
    // are 10 cells of eight bytes, or 20 of four with `x2`. At 0xffff the bank counts as full:
    // 4096 / 8 = 512 cells, less the 24 that would lie before 0xc0.
    site.controller(DOOR).memory(0xa0, 0).writeUInt16BE(pointer, 0xbe);
    await read();
    expect(controller.info.identifiersQty).toBe(quantity);
  });
});
