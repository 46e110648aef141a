/*
 * Checks the journal of a single controller and the access journal over HTTP: paging, search,
 * sorting, filters, trimming and clearing. The rows are stored once, before the tests, and the
 * expected counts are exact, so a test that adds or removes rows would upset those after it. That
 * is why trimming and clearing come last. Results are mostly compared as the three numbers that
 * counts gives.
 */
import { beforeAll, expect, test } from "vitest";
import { serveApi } from "../../test/support/api.ts";
import { useSettings } from "../../test/support/settings.ts";
import { insertSite } from "../../test/support/site.ts";
import { models } from "../models/index.ts";

let api: Awaited<ReturnType<typeof serveApi>>;

/**
 * The other times are reckoned from this one, so the tests don't depend on the clock.
 */
const START = 1_790_000_000_000;

beforeAll(async () => {
  api = await serveApi();
  await insertSite(models);
  // The site brings records of its own, which would spoil the exact counts.
  await models.ControllerEvent.table.delete();
  await models.AccessGateWayEvent.table.delete();
  const event = { addrInBank: 0, type_num: 0, controller_id: 1 };
  // The times run backwards: the row stored last has the earliest time, START - 3. So the order of
  // storing and the order of time can be told apart.
  await models.ControllerEvent.table.insertAll(
    ["DOOR", "KEY", "KEY", "KEY"].map((type, i) => ({
      ...event,
      type,
      code: `00000000000${i}`,
      time: START - i,
    })),
  );
  const passage = { number: 0xc2448a, type: 8, cntrlId: 1, entityId: 1 };
  // Of these three the second is hidden by its displayFlag, and the third has no employee, another
  // type and a time one second later. The journal therefore shows two.
  await models.AccessGateWayEvent.table.insertAll([
    { ...passage, direction: 0, time: START, employeeId: 1 },
    { ...passage, direction: 1, time: START, employeeId: 1, displayFlag: false },
    { ...passage, direction: 1, time: START + 1000, type: 2 },
  ]);
  return api.close;
});

interface Table {
  recordsTotal: number;
  recordsFiltered: number;
  data: { id: number; time: number }[];
}

const read = (path: string) => api.send<Table>("GET", path);

/**
 * Gives all records, those that the filter leaves, and the rows on this page, in that order.
 */
function counts({ data }: { data: Table }) {
  return [data.recordsTotal, data.recordsFiltered, data.data.length];
}

test("a controller's journal is searched, sorted and cut, the newest first", async () => {
  const first = await read("/controller/1/events?draw=3&start=0&length=2");
  expect(first).toMatchObject({
    messageCode: "CONTROLLER_PULL_EVENT_OK",
    data: { draw: "3", limit: "2", offset: "0" },
  });
  expect(counts(first)).toEqual([4, 4, 2]);
  const newest = first.data.data[0]?.time;
  // Without a sort order the row stored last comes first, even though its time is the earliest.
  expect(newest).toBe(START - 3);

  const byTime = "order[0][column]=0&columns[0][name]=time";
  const sorted = await read(
    `/controller/1/events?start=0&length=9&search[value]=key&${byTime}&order[0][dir]=desc`,
  );
  // The search ignores case: "key" finds the three KEY rows out of four. By falling time they are
  // START - 1, START - 2 and START - 3.
  expect(counts(sorted)).toEqual([4, 3, 3]);
  expect(sorted.data.data.map(({ time }) => START - time)).toEqual([1, 2, 3]);

  // Without a length, or with -1, the rows are counted but none is sent.
  expect(counts(await read("/controller/1/events"))).toEqual([4, 4, 0]);
  expect(counts(await read("/controller/1/events?start=0&length=-1"))).toEqual([4, 4, 0]);
  expect(counts(await read("/controller/999/events?start=0&length=9"))).toEqual([0, 0, 0]);
  // A wrong id or direction is answered with status 200 and an empty table, whereas a column that
  // can't be sorted by, further down, fails the request with 500.
  for (const path of [
    "/controller/abc/events?",
    `/controller/1/events?start=0&length=9&${byTime}&order[0][dir]=up`,
  ])
    expect(await read(path)).toMatchObject({
      status: 200,
      messageCode: "CONTROLLER_PULL_EVENT_ERROR",
      data: { recordsTotal: 0, data: [] },
    });
  expect(await read("/controller/1/events?order[0][column]=0&columns[0][name]=controller_id")).toMatchObject({
    status: 500,
    messageCode: "UNEXPTED_ERROR",
  });
});

// The first number isn't counted but handed back from the query, 0 if it is missing; the others
// count the visible rows. An end without a beginning doesn't filter: the last passage is a second
// past toDate and still there. An empty selectedPersons means that nobody is chosen, so nothing is
// found and even the 5000 becomes 0.
test.each([
  ["", [0, 2, 2]],
  ["&recordsTotal=5000", [5000, 2, 2]],
  [`&fromDate=${START}`, [0, 1, 1]],
  [`&fromDate=${START}&toDate=${START + 1000}`, [0, 2, 2]],
  [`&fromDate=&toDate=${START}`, [0, 2, 2]],
  ["&selectedPersons=1,7", [0, 1, 1]],
  ["&selectedPersons=&recordsTotal=5000", [0, 0, 0]],
  ["&selectedEventsTypes=2,3", [0, 1, 1]],
])("the access journal with [%s]", async (filter, expected) => {
  const page = await read(`/controllers/event?draw=1&start=0&length=10${filter}`);
  expect(page.messageCode).toBe("CONTROLLERS_EVENTS_GET_OK");
  expect(counts(page)).toEqual(expected);
});

// Several of these columns lie in joined tables. Both visible rows must stay, though one of them
// has no employee to sort by.
test.each([
  "time",
  "controller",
  "typeEvent",
  "identifier",
  "department",
  "employeeFullName",
  "event",
  "entity",
  "entityOutsideName",
  "entityInsideName",
])("the access journal can be sorted by %s", async (name) => {
  const sort = `order[0][column]=0&order[0][dir]=desc&columns[0][name]=${name}`;
  expect(counts(await read(`/controllers/event?start=0&length=10&${sort}`))).toEqual([0, 2, 2]);
});

test("the size of the access journal counts the hidden records too", async () => {
  const { body } = await api.root.get("/controllers/events");
  expect(body).toMatchObject({
    messageCode: "CONTROLLERS_EVENTS_GET_OK",
    data: { recordsTotal: 3, data: null },
  });
});

test("the journals are trimmed to their size, the oldest first, and cleared by who asks for it", async () => {
  // Sets the size, trims, and gives the ids that are left, the newest first.
  const rotate = async (rows: number) => {
    useSettings({ rotation_evnt_size: rows });
    const { body } = await api.root.get("/controllers/events/rotate");
    expect(body).toMatchObject({ messageCode: "CONTROLLERS_EVENTS_ROTATE_OK" });
    expect(body).not.toHaveProperty("data");
    return (await read("/controller/1/events?start=0&length=9")).data.data.map(({ id }) => id);
  };
  // Size 0 means no limit, so all four rows stay.
  const ids = await rotate(0);
  expect(ids).toHaveLength(4);
  // One row has to go for a size of three, and it is the one stored first.
  expect(await rotate(3)).toEqual(ids.slice(0, 3));

  // Emptied, so that only the entries of the three deletions below are compared.
  api.journal.length = 0;
  const clear = async (id: string) => {
    const { status, messageCode } = await api.send("DELETE", `/controller/${id}/events`);
    return [status, messageCode];
  };
  expect(await clear("x")).toEqual([500, "CONTROLLER_ERROR_WRONG_ID"]);
  expect(await clear("1")).toEqual([200, "CONTROLLER_DELETE_EVENT_OK"]);
  expect(await clear("1")).toEqual([404, "CONTROLLER_DELETE_EVENT_ERROR_NOT_FOUND"]);
  // The controller is looked up only for a valid id, so the first call leaves one entry and the
  // others two: the lookup under core, then the result under the user.
  expect(api.journal.map(({ user, messageKey }) => `${user} ${messageKey}`)).toEqual([
    "root CONTROLLER_ERROR_WRONG_ID",
    "core CONTROLLER_PROPS_GET_OK",
    "root CONTROLLER_DELETE_EVENT_OK",
    "core CONTROLLER_PROPS_GET_OK",
    "root CONTROLLER_DELETE_EVENT_ERROR_NOT_FOUND",
  ]);
  expect(api.journal[2]?.message).toMatch(/ CONTROLLER ID: \[1\]$/);
});
