/*
 * Drives the served API over HTTP and checks the traffic report, its workbook and the count of
 * passages. One API with one set of tables serves all tests, so rows pile up from test to test and
 * the order matters. The test for a site without zones has to run before zones are inserted. The
 * events left at times 9 to 21 stay out of the passages test because it asks from time 50 on.
 */
import { beforeAll, expect, test } from "vitest";
import { serveApi } from "../../../test/support/api.ts";
import { sheetsOf } from "../../../test/support/workbook.ts";
import { EventType } from "../../core/vantel_event_info.ts";
import { RowState } from "../../models/database/removal.ts";
import { models } from "../../models/index.ts";
import type { PassagesReport } from "./passagesController.ts";
import type { TrafficReport } from "./trafficController.ts";

const { EVENT_OPENED_WITH_BUTTON: BUTTON, EVENT_KEY_FOUND_DOOR_UNLOCKED: UNLOCKED } = EventType;
const { EVENT_ENTER_SUCCESS: PASSED, EVENT_KEY_FOUND_ACCESS_DENIED: DENIED } = EventType;

let api: Awaited<ReturnType<typeof serveApi>>;

// Vitest calls the function that a beforeAll hook returns once the tests are over, so returning
// api.close shuts the API down.
beforeAll(async () => {
  api = await serveApi();
  return api.close;
});

/**
 * Cuts each zone down to a tuple of id, outside, inside and button, so that a whole page can be
 * compared at once.
 */
async function traffic(query: string) {
  const { data } = await api.send<TrafficReport>("GET", `/reports/traffic/from/10/to/20?${query}`);
  const { result, recordsTotal: total } = data;
  const counts = result.map(({ entity, outside, inside, button }) => [entity.id, outside, inside, button]);
  return { counts, total };
}

test("a site without zones has no traffic", async () => {
  expect(await traffic("offset=0")).toEqual({ counts: [], total: 0 });
});

test("passes and buttons are counted for each zone, and removed zones are shown only with some", async () => {
  // Zones 1 to 4 get these states in order. Removed zone 2 has button events and is listed,
  // removed zone 4 has just a PASSED event and is not, and zone 3 is listed with zeros.
  const states = [RowState.ON, RowState.REMOVED, RowState.OFF, RowState.REMOVED];
  // Names run backwards from Z9 to Z6, so a list sorted by name would not pass for one sorted by
  // id.
  await models.Entity.table.insertAll(states.map((state, index) => ({ name: `Z${9 - index}`, state })));
  const record = { number: 1, employeeId: null };
  // Columns are zone, time, type and direction. For zone 1 the UNLOCKED rows at 10 and 20 give two
  // entries, as both ends of the period belong to it, and direction 1 gives one exit. Direction 2,
  // times 9 and 21, and the PASSED and DENIED rows add nothing. Buttons in zone 2 count whatever
  // their direction, and the row with a null zone belongs to nobody.
  await models.AccessGateWayEvent.table.insertAll(
    [
      [1, 10, UNLOCKED, 0],
      [1, 20, UNLOCKED, 0],
      [1, 15, UNLOCKED, 1],
      [1, 15, UNLOCKED, 2],
      [1, 9, UNLOCKED, 0],
      [1, 21, UNLOCKED, 0],
      [1, 15, PASSED, 0],
      [1, 15, DENIED, 0],
      [2, 15, BUTTON, 1],
      [2, 15, BUTTON, 0],
      [4, 15, PASSED, 0],
      [null, 15, UNLOCKED, 0],
    ].map(([entityId, time, type, direction]) => ({ ...record, entityId, time, type, direction }) as never),
  );
  const counts = [
    [1, 1, 2, 0],
    [2, 0, 0, 2],
    [3, 0, 0, 0],
  ];
  expect(await traffic("offset=0")).toEqual({ counts, total: 3 });
  const pages = async (...queries: string[]) =>
    (await Promise.all(queries.map(traffic))).map(({ counts, total }) => [counts.length, total]);
  // An offset of "all" overrides the limit, an offset of 20 past the three zones gives the full
  // list again, and offset 2 leaves one zone. The total ignores paging.
  expect(await pages("offset=all&limit=1", "offset=20&limit=3", "offset=2&limit=2")).toEqual([
    [3, 3],
    [3, 3],
    [1, 3],
  ]);
  // A limit that is no number becomes 0 and gives an empty page, as do an unreadable offset and a
  // negative limit. Offset -5 starts at the first zone.
  expect(
    await pages("offset=0&limit=x", "offset=x&limit=2", "offset=-5&limit=2", "offset=0&limit=-5"),
  ).toEqual([
    [0, 3],
    [0, 3],
    [2, 3],
    [0, 3],
  ]);

  const { body } = await api.root.get("/reports/xlsx/traffic/from/10/to/20");
  // Entries stand before exits here, so zone 1 reads 2, 1 where the tuples above read 1, 2.
  expect(await sheetsOf(body)).toEqual({
    Трафик: [
      ["Рабочая зона", "ВХОДЫ", "ВЫХОДЫ", "КНОПКА"],
      ["#1 Z9", 2, 1, 0],
      ["#2 Z8", 0, 0, 2],
      ["#3 Z7", 0, 0, 0],
    ],
  });
  expect(api.journal.at(-1)).toMatchObject({ messageKey: "REPORTS_TRAFFIC_GET_OK" });
});

test("the passages screen counts from a time on, for those whom it names", async () => {
  await models.Employee.table.insertAll(
    [1, 2].map((n) => ({ fullName: `P${n}`, accessTypeSource: "allow" })),
  );
  await models.Identifier.table.insert({ number: "000000000001", active: 1, employeeId: 1 });
  const pass = { number: 1, identId: 1, direction: 0, entityId: 1, time: 100 };
  // Two unlocked doors at time 100, by person 1 in zone 1 and person 2 in zone 3, and one PASSED
  // event by person 2 at time 200.
  await models.AccessGateWayEvent.table.insertAll([
    { ...pass, type: UNLOCKED, employeeId: 1 },
    { ...pass, type: UNLOCKED, employeeId: 2, entityId: 3 },
    { ...pass, type: PASSED, employeeId: 2, time: 200 },
  ]);
  const total = async (query: string) => {
    const { data } = await api.send<PassagesReport>("GET", `/reports/passages?${query}`);
    return data.recordsTotal;
  };
  expect(await total("fromDate=50")).toBe(2);
  // Empty and unreadable ids are dropped from the list, which leaves person 2.
  expect(await total("fromDate=50&selectedPersons=,,x,2")).toBe(1);
  // With no readable id left there is no filter, so both people count again.
  expect(await total("fromDate=50&selectedPersons=x")).toBe(2);
  expect(await total("fromDate=50&selectedZones=3")).toBe(1);
  // The value 1 switches the count from UNLOCKED events to PASSED ones, and the single one at 200
  // falls out once toDate is 150.
  expect(await total("fromDate=50&confirmedPassages=1")).toBe(1);
  expect(await total("fromDate=50&toDate=150&confirmedPassages=1")).toBe(0);
  // Any text other than 1 would be a different case; "yes" counts like a request without the
  // parameter.
  expect(await total("fromDate=50&confirmedPassages=yes")).toBe(2);
});

test("requests without their period or their page are refused", async () => {
  const refused = (path: string) => api.send("GET", path);
  const key = "REPORTS_TRAFFIC_GET_ERROR_INVALID_PARAMETER";
  // The offset is required even though the period in the path is valid.
  expect(await refused("/reports/traffic/from/10/to/20")).toMatchObject({ status: 500, messageCode: key });
  expect(await refused("/reports/traffic/from/x/to/20?offset=0")).toMatchObject({ messageCode: key });
  expect(await refused("/reports/xlsx/traffic/from/x/to/20")).toMatchObject({
    messageCode: "REPORTS_TRAFFIC_GET_ERROR_INVALID_DATA",
  });
  expect(await refused("/reports/passages")).toMatchObject({
    messageCode: "REPORTS_PASSAGES_GET_ERROR_INVALID_PARAMETER",
  });
});
