/*
 * Drives the access gateway from an incoming event to the records in the journal, against the
 * database that `onBothEngines` hands over. Events go through `pushEvent` into a queue; the tests
 * move faked intervals on, wait until the gateway is idle, and then compare the journal, the last
 * place of a person in `userMap`, the listeners and the log. The rows of the site outlive a test,
 * so the shared card, pass point and settings are set back before the next one. A gateway has to
 * finish `init` before it takes events, and is stopped at the end.
 */
import { DatabaseError } from "sequelize";
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import { useSettings } from "../../test/support/settings.ts";
import { insertSite } from "../../test/support/site.ts";
import type { IdentifierRecord } from "../models/identifier.ts";
import type { Models } from "../models/registry.ts";
import { BasicResponseFromError, failure, unwrap } from "../utils/response.ts";
import { log } from "./accessGateway/log.ts";
import { type AccessEvent, AccessGateWayClass, type IncomingEvent } from "./accessGatewayClass.ts";
import { __ResponseAction } from "./global.ts";
import { EventType } from "./vantel_event_info.ts";

/**
 * The journal keeps the number that these hexadecimal digits make: `000000C2448A` becomes
 * 0xc2448a, without the leading zeros.
 */
const OWN_CARD = "000000C2448A";
const UNKNOWN_CARD = "0000001A2B3C";
const time = 1_790_000_000_500;
const [IN, OUT] = [0, 1];

onBothEngines((database) => {
  let models: Models;
  let gateway: AccessGateWayClass;
  const console = vi.spyOn(log, "console");
  const journal = vi.spyOn(log, "journal");
  // The second argument of a log call is its key, so this gives the keys in the order in which
  // they were logged.
  const keys = (spy: typeof journal) => spy.mock.calls.map(([, key]) => key);

  // An event of the known card at controller 1, coming in. `fields` are spread last and replace
  // whole values: a `utcTimeZoneInfo` given there loses the default `id` and `rowId` unless it
  // repeats them.
  const event = (name: keyof typeof EventType & `EVENT_${string}`, fields: Partial<IncomingEvent> = {}) => ({
    cntrlId: 1,
    code: OWN_CARD,
    direction: IN,
    time,
    utcTimeZoneInfo: { id: 18, rowId: 18 },
    type: { code: EventType[name], name },
    ...fields,
  });

  /** The records that the events leave, without those that were there. */
  const recordsOf = async (...events: IncomingEvent[]) => {
    // A test may call this several times. Emptying the journal first makes the answer hold the
    // records of this call alone; `userMap` isn't touched, so the places of people carry over.
    await models.AccessGateWayEvent.empty();
    for (const one of events) expect(gateway.pushEvent(one).status).toBe("OK");
    // Intervals are faked, so work that hangs on one starts when the test moves the clock on, not
    // by itself.
    vi.advanceTimersByTime(250);
    // Both are needed: an event may have left the queue while its handling, and so its writing,
    // still goes on.
    const idle = { eventQueue: new Map(), handlerMutex: false };
    await vi.waitFor(() => expect(gateway).toMatchObject(idle), 10_000);
    return models.AccessGateWayEvent.table.find();
  };

  // Changes just the columns named; the others keep what `beforeEach` has set.
  const setPassPoint = (values: object) => models.PassPoint.table.update(values, { controllerId: 1 });

  beforeEach(async () => {
    models = database.models;
    // The site is inserted once and stays for the tests that follow, which is why the rows they
    // change are set back one by one below.
    if (!(await models.Converter.table.findOne())) await insertSite(models);
    // Tests of unknown cards may have added it, and it must be unknown again.
    await models.Identifier.table.delete({ number: UNKNOWN_CARD });
    await models.Identifier.table.update({ active: 1, isGuest: false }, { number: OWN_CARD });
    // Zone 1 lies inside and zone 2 outside, so by default a passage leaves two records. Tests
    // that set `outsideEntitysId` to null get one.
    await setPassPoint({ state: true, insideEntityId: 1, outsideEntitysId: 2 });
    useSettings({ auto_add_unknown_id: true, idtnf_def_act_state: true, idtnf_def_period: 7_889_229_000 });
    console.mockReset();
    journal.mockReset();
    // Just the intervals are faked. `Date.now` and timeouts stay real, so a test that needs
    // another time of day mocks `Date.now` itself.
    vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
    gateway = new AccessGateWayClass(models);
    await gateway.init();
  });

  afterEach(() => {
    // Stopped while the faked `clearInterval` is still in place, because the gateway was started
    // with the faked `setInterval`.
    gateway.stop();
    vi.useRealTimers();
  });

  describe("a passage between two zones", () => {
    test("leaves one and enters the other, and shows where the person is now", async () => {
      const heard: AccessEvent[] = [];
      gateway.eventTransmiter.on("AGW_ACCESS_EVENT", (one) => heard.push(one));
      const records = await recordsOf(event("EVENT_KEY_FOUND_DOOR_UNLOCKED"));
      const common = {
        number: 0xc2448a,
        type: 2,
        cntrlId: 1,
        employeeId: 1,
        passPointId: 1,
        utcTimeZoneId: 18,
      };
      // Coming in leaves zone 2 and enters zone 1. The exit keeps the time of the event, the entry
      // comes 100 ms later, and the flag is on the entry because that is the direction of the
      // passage.
      expect(records).toMatchObject([
        { ...common, entityId: 2, direction: OUT, displayFlag: false, time },
        { ...common, entityId: 1, direction: IN, displayFlag: true, time: time + 100 },
      ]);
      // Listeners get the events with holder and card attached, not the bare rows: one for each
      // record, in the same order.
      expect(heard).toMatchObject([
        {
          displayFlag: false,
          emploeeProps: { fullName: "Anna Berg", departmentsInfo: [{ name: "Office" }] },
        },
        { displayFlag: true, identProps: { number: OWN_CARD } },
      ]);
      // The later record of the pair, the entry, is the one that tells where employee 1 is.
      expect(gateway.userMap.get(1)).toMatchObject({ ...records[1], exitZone: false });
    });

    // A side without a zone gives no record. The offset is added before that record is dropped, so
    // the lone entry still has `time + 100`, while the lone exit has `time`.
    test.each([
      {
        side: "in from the street",
        direction: IN,
        zone: { direction: IN, displayFlag: true, time: time + 100 },
      },
      { side: "out to the street", direction: OUT, zone: { direction: OUT, displayFlag: true, time } },
    ])("leaves one record on the way $side", async ({ direction, zone }) => {
      await setPassPoint({ outsideEntitysId: null });
      const records = await recordsOf(event("EVENT_KEY_FOUND_DOOR_UNLOCKED", { direction }));
      expect(records).toMatchObject([{ entityId: 1, ...zone }]);
      // `exitZone` is taken out of what goes into the journal, so a gateway that starts afresh has
      // to work it out again from the record and its pass point, and must come to the same answer.
      const restarted = new AccessGateWayClass(models);
      await restarted.init();
      restarted.stop();
      const last = { entityId: 1, exitZone: direction === OUT };
      expect([gateway.userMap.get(1), restarted.userMap.get(1)]).toMatchObject([last, last]);
    });
  });

  test.each([IN, OUT])(
    "a passage in direction %i that is read once more is known, and the way back isn't",
    async (direction) => {
      const passed = event("EVENT_KEY_FOUND_DOOR_UNLOCKED", { direction });
      // Same card, door and time, with 0 and 1 swapped. For a passage in, the journal already
      // holds a record with direction 1 at `time`, the exit half of the pair, so direction and
      // time alone would mistake the way back for a known event.
      const back = { ...passed, direction: 1 - direction };
      // Of a long number the controller tells the end.
      expect(await recordsOf({ ...passed, code: "5E6F00C2448A" })).toHaveLength(2);
      await models.AccessGateWayEvent.handOver("cntrlId", 1);
      expect(await gateway.unrecorded([passed, back])).toEqual([back]);
    },
  );

  test("a controller that comes from another door brings no passage from there a second time", async () => {
    const utcTimeZoneInfo = { id: 18, rowId: 18, GMTOffset: 0 };
    const passed = event("EVENT_KEY_FOUND_DOOR_UNLOCKED", { utcTimeZoneInfo });
    await recordsOf(passed);
    const { id, createdAt, updatedAt, ...row } = (await models.Controller.table.findOne()) ?? {};
    // A second controller with the same properties but a serial of its own stands for the one that
    // was moved.
    const { id: cntrlId } = await models.Controller.table.insert({ ...row, serial: "moved" } as never);
    // The site is shared with later tests, which must not find this extra controller.
    onTestFinished(() => void models.Controller.table.delete({ id: cntrlId }));
    const told = { ...passed, cntrlId, direction: OUT };
    const byButton = { ...event("EVENT_ENTER_SUCCESS"), code: null, cntrlId };
    const later = { ...told, time: time + 1000 };
    // `told` names another controller and the other direction, yet the same card at the same
    // instant is already in the journal. The button event has no card to match, and `later` is a
    // second off, so both are still to be recorded.
    expect(await gateway.unrecorded([told, byButton, later])).toEqual([byButton, later]);
  });

  describe("somebody is where they passed last, also after a restart:", () => {
    // In seconds. With the clock fixed 60 seconds after `time`, this lies in the future, unlike
    // the 5 to 30 seconds of the other passages.
    const AHEAD = 3600;

    /** In seconds, by the clock of the door, and when we heard of it at once. */
    test.each<[string, last: number, ...passages: [time: number, heardAt?: number][]]>([
      ["what comes after a gap counts by its own time", 30, [10, 10], [30], [20]],
      ["and not when the door was passed long before", 20, [20, 20], [10]],
      ["others count in their order, whatever the clocks say", 5, [20, 10], [5, 20], [15]],
      ["also those that the database has taken late", 20, [20, 20], [10, 10]],
      ["since the clocks were set back, every one counts", 20, [AHEAD, AHEAD], [20]],
      ["and so it is a day later", 20, [AHEAD, AHEAD], [20, 20], [10]],
    ])("%s", async (_, last, ...passages) => {
      // Fixes what counts as the future: an hour ahead is beyond it now, and in the past when the
      // clock is moved on by a day below.
      const now = vi.spyOn(Date, "now").mockReturnValue(time + 60_000);
      // `[20, 10]` becomes an event with 20 s on the clock of its door and an instant of 10 s;
      // `[15]` leaves `instant` undefined. In the third case `[5, 20]` wins, since it was heard of
      // after `[20, 10]`, and `[15]` doesn't displace it because 15 is before 20.
      const events = passages.map(([second, heardAt]) =>
        event("EVENT_KEY_FOUND_DOOR_UNLOCKED", {
          utcTimeZoneInfo: { id: 18, rowId: 18, GMTOffset: 0 },
          time: time + second * 1000,
          instant: heardAt && time + heardAt * 1000,
        }),
      );
      // Refused at 50 s, after the ordinary passages. If a refusal moved people, the expected
      // place would be wrong.
      const refused = event("EVENT_KEY_NOT_FOUND", { time: time + 50_000 });
      // `init` has filled the map from what earlier tests left in the journal, and an old place
      // could outrank the passages here.
      gateway.userMap.clear();
      await recordsOf(...events, refused);
      const place = gateway.userMap.get(1);
      // The last record of a passage in is its entry, hence the 100 ms on top.
      expect(place?.time).toBe(time + last * 1000 + 100);
      // A day later `AHEAD` is no longer in the future. The restart reads the journal under this
      // new time and must still choose the same record as the running gateway did.
      now.mockReturnValue(time + 24 * 3_600_000);
      await gateway.stop();
      await gateway.init();
      expect(gateway.userMap.get(1)).toEqual(place);
      now.mockRestore();
    });
  });

  test("a door without a pass point in use belongs to the zone of its controller", async () => {
    await setPassPoint({ state: false });
    const zone = { id: 666, rowId: null };
    const [record, ...others] = await recordsOf(
      event("EVENT_DOOR_HACKED", { code: null, utcTimeZoneInfo: zone }),
    );
    // Without a pass point in use there is one record, with the time unshifted and the zone of the
    // controller. A null code is written as number 0.
    expect(record).toMatchObject({ entityId: 1, passPointId: null, displayFlag: true, number: 0, time });
    // The journal takes `rowId`, not `id`, so a time zone without a row leaves null.
    expect([record?.utcTimeZoneId, others]).toEqual([null, []]);
  });

  test("a guest's card is taken on the way out to the street, not between zones", async () => {
    const stateAfter = async (fields: Partial<IncomingEvent>, outsideEntitysId: number | null) => {
      await setPassPoint({ outsideEntitysId });
      await recordsOf(event("EVENT_KEY_FOUND_DOOR_UNLOCKED", fields));
      return (await models.Identifier.table.findOne({ number: OWN_CARD }))?.active;
    };
    // Both flags are needed: `takeGuestCard` leaves a card alone if either is off.
    await models.Identifier.table.update({ isGuest: true, isActiveInTheZone: true }, { number: OWN_CARD });
    // The order matters, for the last passage switches the card off. Out into zone 2 and in from
    // the street don't count as leaving the site; out with no zone outside does.
    expect(await stateAfter({ direction: OUT }, 2)).toBe(1);
    expect(await stateAfter({ direction: IN }, null)).toBe(1);
    const notices = () => models.WaitingAccessChange.table.count();
    const before = await notices();
    expect(await stateAfter({ direction: OUT }, null)).toBe(0);
    // The doors have to learn of it.
    expect(await notices()).toBe(before + 1);
  });

  describe("a card that has changed hands", () => {
    const HOUR = 3_600_000;
    const [MINUTE, GUEST] = [60_000, 2];
    let card: IdentifierRecord;
    let now: number;

    /** What the history of the card tells, by minutes ago. */
    const tell = (...entries: [ago: number, codeEvent: string, employeeId: number | null][]) =>
      models.IdentifierLog.table.insertAll(
        entries.map(([ago, codeEvent, employeeId]) => {
          return { codeEvent, employeeId, identifierId: card.id, time: now - ago * MINUTE };
        }),
      );

    /** Whose passage it was, at a door three hours ahead of UTC. */
    const passed = async (ago: number, fields: Partial<IncomingEvent> = {}) => {
      const utcTimeZoneInfo = { id: 30, rowId: 30, GMTOffset: 3 * HOUR };
      const passage = { utcTimeZoneInfo, time: now - ago * MINUTE + 3 * HOUR, ...fields };
      const [record] = await recordsOf(event("EVENT_KEY_FOUND_DOOR_UNLOCKED", passage));
      return record?.employeeId;
    };

    beforeEach(async () => {
      // Taken once for each test, so that passages and history entries are measured from the same
      // moment.
      now = Date.now();
      const guest = { fullName: "Bob", accessTypeSource: "department", isGuest: true, state: 1 };
      // The insert names no id. The tests count on Bob getting 2, the value of `GUEST`.
      if (!(await models.Employee.table.findById(GUEST))) await models.Employee.table.insert(guest);
      const guestCard = { employeeId: GUEST, isGuest: true, isActiveInTheZone: true };
      // Runs after the outer `beforeEach`, which has just made the card an ordinary one, and
      // overrides it.
      await models.Identifier.table.update(guestCard, { number: OWN_CARD });
      card = (await models.Identifier.table.findOne({ number: OWN_CARD })) as IdentifierRecord;
      await models.IdentifierLog.empty();
      // The way out leads to the street, without which no card would be taken, and a passage
      // leaves a single record for `passed` to read.
      await setPassPoint({ outsideEntitysId: null });
    });

    // The outer `beforeEach` sets back `active` and `isGuest` but not the holder, so other tests
    // would find the card with the guest.
    afterEach(() => models.Identifier.table.update({ employeeId: 1 }, { number: OWN_CARD }));

    test("was with whoever had it then, as far as its history reaches", async () => {
      await tell(
        [50, "IDENTIFIER_ADD_TO_EMPLOYEE_OK", 1],
        [40, "IDENTIFIER_UPDATE_ERROR", GUEST],
        [30, "IDENTIFIER_DELETE_EMPLOYEE_OK", 1],
        [20, "IDENTIFIER_ADD_TO_GUEST_ERROR", null],
        [10, "IDENTIFIER_ADD_TO_GUEST_OK", GUEST],
        [0.1, "IDENTIFIER_ADD_TO_EMPLOYEE_OK", 1],
      );
      const holders = [];
      for (const ago of [60, 45, 35, 25, 15, 5, 0.12]) holders.push(await passed(ago));
      // 60 minutes ago is before the first entry, so the holder named in the card's row counts. At
      // 45 and 35 employee 1 has it, the failed update at 40 changing nothing. From 30 it belongs
      // to nobody, the failed handing over at 20 included, until the guest gets it at 10.
      expect(holders).toEqual([GUEST, 1, 1, null, null, GUEST, GUEST]);
      const refused = event("EVENT_KEY_NOT_FOUND", {
        time: now - 35 * MINUTE,
        utcTimeZoneInfo: { id: 18, rowId: 18, GMTOffset: 0 },
      });
      expect(await recordsOf(refused)).toMatchObject([{ employeeId: 1 }]);
    });

    test("a moment before it was presented is the new holder's, though the clock of the door is behind", async () => {
      await tell([50, "IDENTIFIER_ADD_TO_EMPLOYEE_OK", 1], [0.1, "IDENTIFIER_ADD_TO_GUEST_OK", GUEST]);
      // The passage is dated 12 seconds ago and the card was given 6 seconds ago. So small a
      // difference is put down to the clock of the door.
      expect(await passed(0.2)).toBe(GUEST);
    });

    test("counts for the present holder when the clock of the door was wrong", async () => {
      await tell([50, "IDENTIFIER_ADD_TO_EMPLOYEE_OK", 1], [10, "IDENTIFIER_ADD_TO_GUEST_OK", GUEST]);
      expect(await passed(100_000, { isMisdated: true })).toBe(GUEST);
    });

    test("isn't taken from the next guest, nor from the same one who has got it again", async () => {
      const isOn = async () => (await models.Identifier.table.findById(card.id))?.active === 1;
      // Employee 1 has the card from 50 to 40 minutes ago and the guest from 39 to 30, then again
      // from 29. The update at 5 isn't a change of hands.
      await tell(
        [50, "IDENTIFIER_ADD_TO_GUEST_OK", 1],
        [40, "GUEST_PICK_UP_IDENTIFIER_OK", 1],
        [39, "IDENTIFIER_ADD_TO_GUEST_OK", GUEST],
        [30, "GUEST_PICK_UP_IDENTIFIER_OK", GUEST],
        [29, "IDENTIFIER_ADD_TO_GUEST_OK", GUEST],
        [5, "GUEST_UPDATE_IDENTIFIER_OK", GUEST],
      );
      expect([await passed(45, { direction: OUT }), await isOn()]).toEqual([1, true]);
      // The holder then and now is the same, but the card was taken back at 30 in between, so the
      // exit at 35 must not switch it off.
      expect([await passed(35, { direction: OUT }), await isOn()]).toEqual([GUEST, true]);
      // The earlier exit is read late: the guest is inside again.
      expect([await passed(8), await passed(10, { direction: OUT }), await isOn()]).toEqual([
        GUEST,
        GUEST,
        true,
      ]);
      // This exit follows the entry of 8 minutes ago, and nothing later shows the guest elsewhere.
      // The card goes off, although its history has an update at 5.
      expect([await passed(7, { direction: OUT }), await isOn()]).toEqual([GUEST, false]);
    });
  });

  describe("an unknown card", () => {
    const card = () => models.Identifier.table.findOne({ number: UNKNOWN_CARD });

    test("that opens a door is added, and recorded without a holder", async () => {
      const [record] = await recordsOf(event("EVENT_KEY_FOUND_DOOR_UNLOCKED", { code: UNKNOWN_CARD }));
      const added = await card();
      expect(added).toMatchObject({ active: 1, employeeId: null });
      // The validity is as long as `idtnf_def_period` in the settings of `beforeEach`, in
      // milliseconds.
      expect((added?.validTo ?? 0) - (added?.validFrom ?? 0)).toBe(7_889_229_000);
      expect(record).toMatchObject({ identId: added?.id, employeeId: null, number: 0x1a2b3c });
      expect(keys(console)).toContain("IDENTIFIER_NO_EMPLOYEE_INFO");
      expect(keys(journal)).toEqual([]);
    });

    test("that is refused for its hours is added, and leaves no record", async () => {
      // Adding the card and recording the event are separate: no record is left here, but the card
      // has its row.
      expect(await recordsOf(event("EVENT_KEY_FOUND_ACCESS_DENIED", { code: UNKNOWN_CARD }))).toEqual([]);
      expect(await card()).toBeDefined();
    });

    test("that the controller doesn't know is added with an entry in its history", async () => {
      const history = vi.spyOn(__ResponseAction, "identifierLog");
      const [record] = await recordsOf(event("EVENT_KEY_NOT_FOUND", { code: UNKNOWN_CARD }));
      const id = (await card())?.id;
      expect(record?.identId).toBe(id);
      expect(history).toHaveBeenCalledWith("IDENTIFIER_ADD_OK", expect.anything(), id, "core", null);
    });

    test("stays unknown when the settings say so", async () => {
      // Replaces the setting of `beforeEach`, under which this same event would add the card.
      useSettings({ auto_add_unknown_id: false });
      const [record] = await recordsOf(event("EVENT_KEY_FOUND_DOOR_UNLOCKED", { code: UNKNOWN_CARD }));
      expect(record).toMatchObject({ identId: null, employeeId: null });
      expect(keys(journal)).toEqual(["CHECK_EMPLOYEE_ERROR"]);
      expect(await card()).toBeUndefined();
    });
  });

  test("a known card that the controller refuses is recorded with its holder, but moves nobody", async () => {
    gateway.userMap.clear();
    // Two records, because the pass point is in use: the journal splits a refused event as it does
    // a passage. Just `userMap` has to stay empty.
    expect(await recordsOf(event("EVENT_KEY_NOT_FOUND"))).toMatchObject([
      { employeeId: 1 },
      { employeeId: 1 },
    ]);
    expect(gateway.userMap.size).toBe(0);
  });

  test("who passes a door that was opened by button has presented no card", async () => {
    const passed = event("EVENT_ENTER_SUCCESS", { time: time + 1000 });
    const button = event("EVENT_OPENED_WITH_BUTTON", { code: null });
    const opened = event("EVENT_DOOR_OPENED", { code: null });
    const holders = async (...events: IncomingEvent[]) =>
      (await recordsOf(...events)).filter(({ type }) => type === 8).map(({ employeeId }) => employeeId);
    // `passed` carries the card of employee 1, and still both of its records name nobody, as the
    // button was pressed a second before.
    expect(await holders(button, passed)).toEqual([null, null]);
    expect(await holders(opened, passed)).toEqual([1, 1]);
    // Since the button was pressed the clocks were set back.
    const later = { time: time + 3_600_000 };
    // By its clock the button was pressed an hour after the passage, though it was told of first.
    // It must not take the holder from a passage that seems to come before it.
    expect(await holders({ ...button, ...later }, opened, passed)).toEqual([1, 1]);
  });

  test("events whose card wasn't read are counted, and told of once a minute", async () => {
    const codeless = (cntrlId: number) => event("EVENT_KEY_FOUND_DOOR_UNLOCKED", { code: null, cntrlId });
    // Three events, none recorded. The first is told of at once; the other two, from controllers 1
    // and 7, are just counted.
    expect(await recordsOf(codeless(1), codeless(1), codeless(7))).toEqual([]);
    // A minute later the next event brings the summary: the two held back and itself make 3, two
    // of controller 1 and one of 7.
    const now = vi.spyOn(Date, "now").mockReturnValue(Date.now() + 60_000);
    await recordsOf(codeless(1));
    now.mockRestore();
    const summaries = console.mock.calls.filter(([, key]) => key === "ACCESS_EVENT_WITHOUT_CODE");
    expect(summaries.map(([, , details]) => details)).toEqual([
      " QTY: [1] CONTROLLERS: [[1]: 1]",
      " QTY: [3] CONTROLLERS: [[1]: 2 [7]: 1]",
    ]);
  });

  describe("an event that can't be recorded", () => {
    const unlocked = event("EVENT_KEY_FOUND_DOOR_UNLOCKED");
    const noLine = failure("ERROR", "No line");

    test("is tried again, and both of its records are written or neither", async () => {
      // Kept before the spy takes its place, so that the first call below can really write.
      const { push } = models.AccessGateWayEvent;
      // The first try ends here. The second writes the exit and fails at the entry, which must
      // undo the exit; the third writes both. A record left over from the second try would make
      // three.
      vi.spyOn(models.Identifier, "checkinCode").mockResolvedValueOnce(noLine);
      vi.spyOn(models.AccessGateWayEvent, "push")
        .mockImplementationOnce((record) => push.call(models.AccessGateWayEvent, record))
        .mockResolvedValueOnce(noLine);
      expect(await recordsOf(unlocked)).toMatchObject([{ employeeId: 1 }, { employeeId: 1 }]);
    });

    const full = new DatabaseError(
      Object.assign(new Error("database or disk is full"), { code: "SQLITE_FULL", sql: "" }),
    );
    const refused = new BasicResponseFromError(full);

    // The three places differ in how they fail: two answer with a failed response, while the
    // delete rejects. It runs after both records are written, in the same transaction, so they
    // have to be undone with it.
    test.each([
      [
        "its holder is looked up",
        () => vi.spyOn(models.Employee, "checkInCode").mockResolvedValueOnce(refused),
      ],
      ["it is written", () => vi.spyOn(models.AccessGateWayEvent, "push").mockResolvedValueOnce(refused)],
      [
        "it stops waiting",
        () => vi.spyOn(models.WaitingAccessEvent.table, "delete").mockRejectedValueOnce(full),
      ],
    ])("since the disk is full when %s waits for room, and is shown once", async (_, fail) => {
      // Each call adds one more failure to the same spy, so five tries in a row fail before one
      // succeeds.
      for (let attempt = 0; attempt < 5; attempt++) fail();
      const shown = vi.fn();
      gateway.eventTransmiter.on("AGW_ACCESS_EVENT", shown);
      // Keeping the event gives it a row to wait in. Without a `waitingId` nothing would be
      // deleted, and the third case would never fail.
      const [kept] = await gateway.keep([unlocked]);
      await models.AccessGateWayEvent.empty();
      gateway.pushEvent(kept as IncomingEvent);
      await vi.waitFor(() => {
        // Each check moves the intervals on by 10 seconds, so the pauses between the tries don't
        // have to be sat out.
        vi.advanceTimersByTime(10_000);
        expect(gateway).toMatchObject({ eventQueue: new Map(), handlerMutex: false });
      }, 10_000);
      const records = await models.AccessGateWayEvent.table.find();
      expect(records.map(({ employeeId }) => employeeId)).toEqual([1, 1]);
      // Once for each of the two records: listeners are told after the transaction, so the failed
      // tries must not have reached them.
      expect(shown).toHaveBeenCalledTimes(2);
    });

    test("makes the gateway late until it's stored, and is told of then", async () => {
      const told = vi.fn();
      gateway.eventTransmiter.on("AGW_ACCESS_EVENT", told);
      let store = () => {};
      const isFree = new Promise<void>((resolve) => {
        store = resolve;
      });
      // Nobody else can write before that, and so no other test would end.
      onTestFinished(store);
      const { push } = models.AccessGateWayEvent;
      // The calls of earlier tests are cleared, or the wait below could end before this event is
      // being written.
      const slow = vi
        .spyOn(models.AccessGateWayEvent, "push")
        .mockClear()
        .mockImplementationOnce((record) => isFree.then(() => push.call(models.AccessGateWayEvent, record)));
      // Not awaited yet: it waits for an idle gateway, which can't come before `store` is called.
      const records = recordsOf(unlocked);
      await vi.waitFor(() => expect(slow).toHaveBeenCalled(), 10_000);
      const now = vi.spyOn(Date, "now").mockReturnValue(Date.now() + 10_000);
      expect(gateway.isLate).toBe(true);
      now.mockRestore();
      // The transaction is still open, and a listener told now wouldn't find the records in the
      // journal.
      expect(told).not.toHaveBeenCalled();
      store();
      expect(await records).toHaveLength(2);
      expect(told).toHaveBeenCalledTimes(2);
      expect(gateway.unstored.size).toBe(0);
    });

    test("for its own sake doesn't hold up those behind it", async () => {
      // An event without a type can't be stored however often it is tried. It has to be given up,
      // and the two records expected are those of the event behind it.
      const lost = event("EVENT_DOOR_OPENED", { type: { code: null as never } });
      expect(await recordsOf(lost, unlocked)).toHaveLength(2);
    });

    test("with its controller, since that was deleted meanwhile, is recorded without it", async () => {
      const orphan = event("EVENT_KEY_FOUND_DOOR_UNLOCKED", { cntrlId: 77 });
      // No controller has the id 77, and no waiting row names a successor. So there is no pass
      // point or zone to be found, and one record is left with both set to null.
      expect(await recordsOf(orphan)).toMatchObject([{ employeeId: 1, time, cntrlId: null, entityId: null }]);
    });
  });

  test("what still waits when the server ends is recorded after the next start, once", async () => {
    const codes = [OWN_CARD, null, OWN_CARD];
    const [first, ...others] = await gateway.keep(
      codes.map((code, second) =>
        event("EVENT_KEY_FOUND_DOOR_UNLOCKED", { code, time: time + second * 1000 }),
      ),
    );
    // The first event is recorded and stops waiting; the other two are left in the table for the
    // next start.
    expect(await recordsOf(first as IncomingEvent)).toHaveLength(2);
    gateway.stop();
    expect(others).toHaveLength(2);
    gateway = new AccessGateWayClass(models);
    // Not awaited, so that the next line pushes an event while the same one is being read from the
    // table.
    const begun = gateway.init();
    // After a load of the database a controller can still hand on what is being read.
    gateway.pushEvent(others[1] as IncomingEvent);
    await begun;
    const records = await recordsOf();
    // `recordsOf` without events merely lets the gateway finish. One pair comes of the third
    // event, not two, and the one without a card leaves no record.
    expect(records.map((record) => record.time)).toEqual([time + 2000, time + 2100]);
    // The event without a card must have stopped waiting too, or it would come back at each start.
    expect(await models.WaitingAccessEvent.table.count()).toBe(0);
  });

  test("what waits while its controller is replaced happened at the door of its successor", async () => {
    const door = { type: "G1", idOnBus: 3, entityId: 2 };
    const [former, successor] = [await models.Controller.add(door, 1), await models.Controller.add(door, 1)];
    const passed = event("EVENT_KEY_FOUND_DOOR_UNLOCKED", { cntrlId: unwrap(former).id });
    const [first, second] = await gateway.keep([passed, { ...passed, time: time + 5000 }]);
    const { id: cntrlId } = unwrap(successor);
    // The waiting rows now name the successor, while `first`, already in hand, still names the
    // former controller.
    await models.Controller.delete(passed.cntrlId, cntrlId);
    // No controller is found under the id in `first`, so its waiting row is looked up by
    // `waitingId`, and that leads to the successor.
    expect(await recordsOf(first as IncomingEvent)).toMatchObject([{ cntrlId, entityId: 2 }]);
    expect(second).toBeDefined();
    await gateway.stop();
    await gateway.init();
    expect(await recordsOf()).toMatchObject([{ cntrlId, entityId: 2, time: time + 5000 }]);
  });

  test("nothing is taken in until the last records are read, which is tried again", async () => {
    vi.useRealTimers();
    // Here it is the timeouts that are faked, as the next try of `init` waits for one.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const read = vi
      .spyOn(models.Employee, "readShortData")
      .mockResolvedValueOnce(failure("ERROR", "No line"));
    const late = new AccessGateWayClass(models);
    expect(late.pushEvent(event("EVENT_DOOR_OPENED")).status).toBe("ERROR_NOT_READY");
    expect(await late.init()).toMatchObject({ status: "UNEXPTED_ERROR", message: "No line" });
    expect(late.isReady).toBe(false);
    vi.advanceTimersByTime(5000);
    // Real timers again, so that the work set off by the second try can run to its end while the
    // test waits.
    vi.useRealTimers();
    await vi.waitFor(() => expect(late.isReady).toBe(true));
    read.mockRestore();
    late.stop();
  });
});
