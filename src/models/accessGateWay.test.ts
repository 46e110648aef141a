/*
 * Checks how access events are stored, read, filtered, reported and deleted, on each engine that
 * `onBothEngines` gives. One site is inserted before the tests and shared by them, while the
 * events are emptied before each, so a test that changes a pass point has to put it back. `push`
 * completes each record from `passage` and inserts it straight into the table, past the checks of
 * Event.push. The tests mostly use small numbers as times, and compare what a reading method
 * answers with the times or zones that they pushed.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import { dataOf } from "../../test/support/results.ts";
import { useSettings } from "../../test/support/settings.ts";
import { insertSite } from "../../test/support/site.ts";
import { EventType } from "../core/vantel_event_info.ts";
import type { Models } from "./registry.ts";

/**
 * These are the direction values of a record; the journal answers INSIDE and OUTSIDE for them.
 */
const inside = 0;
const outside = 1;
const { EVENT_ENTER_SUCCESS, EVENT_KEY_FOUND_DOOR_UNLOCKED } = EventType;

onBothEngines((database) => {
  let models: Models;
  let Event: Models["AccessGateWayEvent"];
  // It has no direction, which makes it the incomplete record that the first test expects to be
  // refused.
  const passage = { number: 0xc2448a, type: EVENT_ENTER_SUCCESS, employeeId: 1, cntrlId: 1 };

  /** The site's office (1) lies behind its yard (2); a hall (3) is part of the office. */
  beforeAll(async () => {
    ({ models } = database);
    Event = models.AccessGateWayEvent;
    await insertSite(models);
    await models.Entity.table.insert({ name: "Hall", parentId: 1 });
    await models.Department.table.insert({ name: "Archive", accessTypeSource: "allow" });
    // Employee 1 is now in two departments. A plain join would give each of their records twice,
    // which the tests of pages and counts would show.
    await models.DepartmentsHasEmployee.table.insert({ employeeId: 1, departmentsId: 2 });
    await models.Employee.table.insert({ fullName: "Boris Zorn", accessTypeSource: "allow" });
  });
  beforeEach(() => Event.empty());

  async function push(...records: object[]): Promise<number[]> {
    // The record is spread last, so what a test gives wins over the defaults, a null included.
    const rows = await Event.table.insertAll(
      records.map((record) => ({ ...passage, direction: 0, ...record })),
    );
    return rows.map(({ id }) => id);
  }

  test("stores a card of 12 digits, and refuses a record that lacks its direction", async () => {
    // It takes 48 bits, more than a 32-bit column holds, yet stays below 2^53, so a JavaScript
    // number keeps it exactly.
    const number = 0xffff_ffff_fffe;
    const stored = dataOf(await Event.push({ ...passage, number, direction: 0, time: 5 }));
    expect(stored).toMatchObject({ number, displayFlag: true, entityId: null });
    expect(await Event.table.find()).toEqual([stored]);
    expect(await Event.push(passage as never)).toMatchObject({ status: "ERROR_INVALID_DATA" });
    expect(await Event.push(null)).toMatchObject({ status: "ERROR_INVALID_PARAMETER" });
  });

  test("the history shows at most 100 displayed records with their people, the newest first", async () => {
    const times = Array.from({ length: 150 }, (_, time) => ({ time }));
    await push(
      { entityId: 1, time: 1000 },
      { time: 2000, displayFlag: false },
      { employeeId: null, time: 999 },
    );
    await push(...times);
    // Of the 152 displayed records, 100 come although 500 are asked for. The first is that of time
    // 1000, since the newer one of 2000 isn't displayed.
    const history = dataOf(await Event.history(undefined, 500));
    expect(history).toHaveLength(100);
    expect(history[0]).toMatchObject({
      time: 1000,
      entity: { name: "Office" },
      employee: { fullName: "Anna Berg" },
      departments: [{ name: "Office" }, { name: "Archive" }],
    });
    // The second record, of time 999, has no employee and so no departments either.
    expect(history[1]).not.toHaveProperty("departments");
    // Negative values fall back to the defaults, and numbers may come as strings: skipping one and
    // taking one gives the record of time 999.
    expect(await Event.history(-1, -1)).toMatchObject({ data: history });
    expect(await Event.history("1", "1")).toMatchObject({ data: [{ time: 999 }] });
  });

  test("each employee is where the last admission was that tells where they are", async () => {
    const admission = { type: EVENT_KEY_FOUND_DOOR_UNLOCKED, entityId: 1 };
    // The second record has the earlier time but was stored later, and it is the one expected: the
    // order of storing decides, not the clock.
    const [, last] = await push({ ...admission, time: 2 }, { ...admission, time: 1 });
    // Neither of these may take its place, though both are stored later: one is marked as gone on,
    // the other is no admission.
    await push({ ...admission, time: 3, hasGoneOn: true }, { type: EventType.EVENT_KEY_NOT_FOUND, time: 4 });
    expect(await Event.getLastEventByWorker([1, 77])).toMatchObject({ data: [{ id: last }] });
    expect(await Event.getLastEventByWorker([77])).toMatchObject({ status: "ERROR_NOT_FOUND", data: {} });
  });

  test("the last record of a controller is the one stored last", async () => {
    await push({ time: 9 }, { time: 3 });
    expect(await Event.getLastEventByController(1)).toMatchObject({ data: { time: 3 } });
    expect(await Event.getLastEventByController(77)).toMatchObject({ status: "ERROR_NOT_FOUND", data: {} });
  });

  test("reads a period of any length in order, narrowed by lists that aren't empty", async () => {
    // 7 and 4500 have no common divisor, so each time from 0 to 4499 comes up exactly once, but
    // out of order: 0, 7, 14 and so on. The zones alternate between 1 and 2.
    await push(...Array.from({ length: 4500 }, (_, i) => ({ time: (i * 7) % 4500, entityId: (i % 2) + 1 })));
    // Both ends of the period belong to it, and neither an empty list nor null narrows it.
    const all = dataOf(await Event.getEventByWorker(0, 4499, [], "DESC", [], null));
    expect(all.result.map(({ time }) => time)).toEqual(Array.from({ length: 4500 }, (_, i) => 4499 - i));
    expect(all.qtyAllEvent).toBe(4500);
    const some = dataOf(await Event.getEventByWorker(10, 20, [1], null, [1], [1]));
    expect(some.result.every(({ entityId }) => entityId === 1)).toBe(true);
    expect(await Event.getEventByWorker(0, 9, [2])).toMatchObject({ status: "ERROR_NOT_FOUND", data: {} });
  });

  test("a whole period can be read while it is written down, and its zones can be counted", async () => {
    await push(...Array.from({ length: 2100 }, (_, time) => ({ time, entityId: 1 + (time % 2) })));
    // It has neither the counted type nor the display flag, so it must show neither in the journal
    // nor in the count.
    await push({ time: 5, displayFlag: false, type: EVENT_KEY_FOUND_DOOR_UNLOCKED, direction: outside });
    const times: (number | null)[] = [];
    for await (const { time } of Event.journal({ fromDate: 10, toDate: 2099 })) times.push(time);
    expect(times).toEqual(Array.from({ length: 2090 }, (_, index) => 2099 - index));
    // Odd times are in zone 2 and even ones in zone 1. From 5 to 9 that makes 6 and 8 for zone 1,
    // and 5, 7 and 9 for zone 2.
    const counted = dataOf(await Event.countByZone(5, 9, [EVENT_ENTER_SUCCESS]));
    expect(counted.map(({ entityId, quantity }) => [entityId, quantity]).sort()).toEqual([
      [1, 2],
      [2, 3],
    ]);
  });

  test("the journal names both zones of a passage, from its two records", async () => {
    // Each passage is two records 100 ms apart, one of them hidden. The displayed one names the
    // zone on the side of its direction, and the hidden one gives the zone on the other side.
    const pair = { passPointId: 1, time: 1000 };
    await push(
      { ...pair, direction: outside, entityId: 2, displayFlag: false },
      { ...pair, direction: inside, entityId: 1, time: 1100 },
      { ...pair, direction: outside, entityId: 1, time: 3000, employeeId: null },
      { ...pair, direction: inside, entityId: 2, time: 3100, employeeId: null, displayFlag: false },
      { direction: outside, entityId: 3, time: 5000, cntrlId: null, type: 99 },
    );
    // The total is taken from the request, where it may be a string, though only five records
    // exist. Three of them are displayed.
    const rows = dataOf(await Event.events({ order: [["time", "asc"]], recordsTotal: "7" }, true));
    expect(rows).toMatchObject({
      recordsTotal: 7,
      recordsFiltered: 3,
      data: [
        {
          direction: "INSIDE",
          type: "EVENT_ENTER_SUCCESS",
          entityName: "Office",
          employeeFullName: "Anna Berg",
          department: "Office",
          controller: { id: 1, name: "", serial: "100" },
          passPoint: { name: "", entityInsideName: "Office", entityOutsideName: "Yard" },
        },
        {
          direction: "OUTSIDE",
          employeeFullName: "",
          department: "",
          employeeInfo: {},
          passPoint: { entityInsideName: "Yard", entityOutsideName: "Office" },
        },
        {
          type: undefined,
          typeColor: "#FFFFFF38",
          controller: {},
          passPoint: { name: "", entityInsideName: "", entityOutsideName: "Hall" },
        },
      ],
    });
  });

  test("a side without a zone shows its own title", async () => {
    // Zone 0 means that the outer side has no zone.
    await models.PassPoint.change(1, 0, "outside", "Street", true);
    // Each record names the Office on the side of its own direction. The title takes the other
    // side: outside for the first record, inside for the second.
    await push(
      { passPointId: 1, entityId: 1, time: 1 },
      { passPointId: 1, entityId: 1, time: 2, direction: outside },
    );
    const { data } = dataOf(await Event.events({ order: [["time", "asc"]] }));
    expect(data.map(({ passPoint }) => passPoint)).toEqual([
      { name: "", entityInsideName: "Office", entityOutsideName: "Street" },
      { name: "", entityInsideName: "Street", entityOutsideName: "Office" },
    ]);
    // Only events are emptied between tests, so the pass point gets its zone back and loses its
    // title here.
    await models.PassPoint.change(1, 2, "outside", null, false);
  });

  test("a side's own title stands in place of its zone, but not of one that it had before", async () => {
    await models.PassPoint.change(1, 2, "outside", "Street", true);
    const entry = { passPointId: 1, direction: inside, entityId: 1 };
    const exit = { passPointId: 1, direction: outside, displayFlag: false };
    // Zone 2 is the present outer zone, so the title replaces the Yard. The next pair names zone
    // 3, which the pass point doesn't have now, so the Hall keeps its name.
    await push({ ...exit, entityId: 2, time: 1000 }, { ...entry, time: 1100 });
    await push({ ...exit, entityId: 3, time: 2000 }, { ...entry, time: 2100 });
    const { data } = dataOf(await Event.events({ order: [["time", "asc"]] }, true));
    expect(data.map(({ passPoint }) => passPoint.entityOutsideName)).toEqual(["Street", "Hall"]);
    await models.PassPoint.change(1, 2, "outside", null, false);
  });

  test("the journal goes on without the other zones when they can't be read", async () => {
    await push({ passPointId: 1, entityId: 1, time: 1 });
    // The real method is kept before the spy replaces it, or the mock would call itself.
    const { find } = Event.table;
    vi.spyOn(Event.table, "find").mockImplementation(async function (this: typeof Event.table, page) {
      // The reading of the other zones is the one that asks for chosen columns. Reads without them
      // go through to the real method.
      if (page?.columns) throw new Error("lost");
      return find.call(this, page);
    });
    const { data } = dataOf(await Event.events({ order: [] }));
    // Restored before the check, so that a failed one doesn't leave the mock to later tests.
    vi.restoreAllMocks();
    expect(data).toMatchObject([{ passPoint: { entityInsideName: "Office", entityOutsideName: "Yard" } }]);
  });

  // A lone fromDate leaves out its own instant: 2 keeps 3 and 4. With a toDate both ends count, so
  // 2 to 3 keeps both, and a lone toDate narrows nothing. An empty list of persons or types keeps
  // nothing, while an empty list of controllers doesn't narrow.
  test.each([
    [{}, [1, 2, 3, 4]],
    [{ fromDate: 2 }, [3, 4]],
    [{ fromDate: 2, toDate: 3 }, [2, 3]],
    [{ toDate: 3 }, [1, 2, 3, 4]],
    [{ selectedPersons: [2] }, [2]],
    [{ selectedPersons: [] }, []],
    [{ selectedEventsTypes: [2] }, [3]],
    [{ selectedEventsTypes: [] }, []],
    [{ sEntitys: [3], sControllers: [] }, [4]],
    [{ sControllers: [77] }, []],
  ])("the filter %j keeps %j", async (where, times) => {
    await push({ time: 1 }, { time: 2, employeeId: 2 }, { time: 3, type: 2 }, { time: 4, entityId: 3 });
    const { data } = await Event.events({ order: [["time", "asc"]], where }, null, null);
    // When nothing is found the answer's data is a bare array without rows inside, which counts as
    // no records here.
    const rows = (data as { data?: { time: number }[] }).data ?? [];
    expect(rows.map(({ time }) => time)).toEqual(times);
  });

  test("the journal is sorted by names that its records refer to, and pages don't overlap", async () => {
    // Employee 2, Boris, is in no department. Sorted down by name he comes before Anna and the
    // record without a person comes last. Anna's two records tie, and the tie follows the
    // direction of the term: 4 before 3 when descending.
    await push({ time: 1, employeeId: 2 }, { time: 2, employeeId: null }, { time: 3 }, { time: 4 });
    for (const [term, times] of [
      [
        ["Employee", "fullName", "desc"],
        [1, 4, 3, 2],
      ],
      [
        ["Department", "name", "asc"],
        [1, 2, 3, 4],
      ],
      [
        ["Department", "name", "desc"],
        [4, 3, 2, 1],
      ],
    ] as const) {
      // Two pages of two are read and joined. A record that came on both would push another one
      // out of the list.
      const pages = [0, 2].map((offset) => Event.events({ order: [term], limit: 2, offset }));
      const rows = (await Promise.all(pages)).flatMap((page) => dataOf(page).data);
      expect(rows.map(({ time }) => time)).toEqual(times);
    }
    expect(await Event.events({})).toMatchObject({ status: "ERROR_INVALID_PARAMETER" });
    expect(await Event.events({ order: [], offset: 9 })).toMatchObject({
      status: "ERROR_NOT_FOUND",
      data: [],
    });
  });

  test("the report counts who entered and left each zone, and its parts with it", async () => {
    const card = { identId: 1, time: 10, passPointId: 1 };
    // Nine records go in and seven count: the unlocked door is no confirmed passage, and the last
    // record has no identId. The one with direction 2 is part of the total but of neither the
    // entries nor the exits.
    await push(
      ...[1, 2].map((time) => ({ ...card, time, entityId: 2, direction: outside })),
      ...[1, 2].map((time) => ({ ...card, time, entityId: 1 })),
      { ...card, entityId: 1, direction: 2 },
      { ...card, entityId: 3, passPointId: null, type: EVENT_KEY_FOUND_DOOR_UNLOCKED },
      { ...card, entityId: 3, passPointId: null },
      { ...card, entityId: null, passPointId: null },
      { ...card, entityId: 1, identId: null },
    );
    const door = { name: null, serial: "100" };
    const where = { fromDate: 0, toDate: 10, confirmedPassages: true };
    expect(await Event.passagesReport({ where })).toMatchObject({
      data: {
        recordsTotal: 7,
        result: [
          {
            entity: { id: 3, name: "Hall" },
            inside: 1,
            passPoints: [{ passPoint: { id: null }, controller: door }],
          },
          {
            entity: { id: 1 },
            inside: 2,
            outside: 0,
            passPoints: [{ passPoint: { id: 1 }, controller: door }],
          },
          { entity: { id: 2 }, inside: 0, outside: 2 },
          { entity: { id: null, name: null }, inside: 1 },
        ],
      },
    });
    // Zone 1 brings its part, the Hall, with it: three records of the Office and one of the Hall.
    const below = { ...where, selectedZones: [1] };
    expect(await Event.passagesReport({ where: below })).toMatchObject({ data: { recordsTotal: 4 } });
    // Without confirmedPassages the unlocked door is what counts, and the passages at the same
    // time don't.
    const unlocked = { fromDate: 9 };
    expect(await Event.passagesReport({ where: unlocked })).toMatchObject({ data: { recordsTotal: 1 } });
    expect(await Event.passagesReport({ where: { fromDate: 99 } })).toMatchObject({
      data: { recordsTotal: 0, result: [] },
    });
    expect(await Event.passagesReport({ where: {} })).toMatchObject({ status: "ERROR_INVALID_PARAMETER" });
  });

  test("records from the future go, and the oldest when there are too many", async () => {
    await push({ time: 1 }, { time: 2 }, { time: 3 }, { time: 4 }, { time: null });
    // A limit that isn't a number deletes nothing. A limit of 4 takes the record of time 4 itself,
    // and the one without a time stays, which leaves four.
    expect(await Event.deleteWrongTimeEvents(Number.NaN)).toBeUndefined();
    expect(await Event.deleteWrongTimeEvents(4)).toBeUndefined();
    expect(await Event.eventsCount()).toMatchObject({ data: { recordsTotal: 4, data: null } });
    // One record is over the size of 3, so the oldest, of time 1, goes. The one without a time
    // isn't taken for the oldest.
    useSettings({ rotation_pass_size: 3 });
    expect(await Event.deleteForRotation()).toMatchObject({ status: "OK" });
    expect(await Event.table.find()).toMatchObject([{ time: 2 }, { time: 3 }, { time: null }]);
  });
});
