/*
 * Carries a whole site from one database engine to another over the HTTP routes, and checks what
 * arrives, what is refused and what the doors are told. `siteFrom` fills the first engine and
 * takes its dump as parsed rows, so a test can change them before `load` posts them to the second.
 * The mocked core and its `doors` are shared by the whole module, which is why mode and recorded
 * calls are reset before each transfer test. The last group serves one site for its tests
 * together, so what one test stores is still there for the next.
 */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import { dataDirectory } from "../../test/support/dataDirectory.ts";
import type { Core } from "../core/registry.ts";

const { serveApi } = await import("../../test/support/api.ts");
const { dialects } = await import("../../test/support/database.ts");
const { insertSite } = await import("../../test/support/site.ts");
const { models } = await import("../models/index.ts");

type Dump = Record<string, Record<string, unknown>[]>;
type Api = Awaited<ReturnType<typeof serveApi>>;

/** The doors, as far as a load has to do with them. */
const doors = { mode: "NORMAL", reloadConverters: vi.fn(async () => {}) };
const syncIdentifiers = vi.fn();
/**
 * `...doors` copies the mode as it is now, so a later change of `doors.mode` is seen through
 * `getMode()` alone. The `reloadConverters` mock is the same function in both objects, and its
 * calls can be read from `doors`.
 */
const core = {
  DeviceManager: { ...doors, getMode: () => doors.mode, converter: { workList: new Map() } },
  WorkersMangement: { invokeBuild: () => {}, syncIdentifiers },
} as unknown as Core;

/**
 * Checks the status before parsing, so that a refused export fails as such and not as broken JSON.
 */
async function dumpOf(api: Api, browser = api.root): Promise<Dump> {
  const { status, body } = await browser.get("/export");
  expect(status).toBe(200);
  return JSON.parse(String(body));
}

/**
 * A string goes out untouched, which lets a test send JSON that is cut off; anything else is
 * stringified first. The reply's `message` is dropped, so an exact comparison covers status, code
 * and data.
 */
async function load(api: Api, content: unknown, name = "dump.json", browser = api.root, path = "/import") {
  const form = new FormData();
  const text = typeof content === "string" ? content : JSON.stringify(content);
  form.append("0", new Blob([text]), name);
  form.append("file_upload", "1");
  const { status, body } = await browser.send("POST", path, form);
  const { messageCode, data } = body as { messageCode: string; data: unknown };
  return { status, messageCode, data };
}

/** A site as one engine holds it, with an account. */
async function siteFrom(dialect: (typeof dialects)[number]): Promise<Dump> {
  // `models` is one object for both engines, so rows are inserted after this server is up, and the
  // dump is taken before it closes.
  const api = await serveApi(core, dialect);
  await insertSite(models);
  await models.User.add({ login: "guard", password: "guard's", role: "security" });
  const dump = await dumpOf(api);
  await api.close();
  return dump;
}

// Both directions run, so that either engine is the source once and the target once.
describe.each([
  ["sqlite", "postgres"],
  ["postgres", "sqlite"],
] as const)("from %s to %s", (from, to) => {
  let dump: Dump;
  let api: Api;

  beforeEach(async () => {
    dump = await siteFrom(from);
    api = await serveApi(core, to);
    // The fire test leaves "FIRE" behind, and with that the next load would be answered with 423.
    doors.mode = "NORMAL";
    // Forgets recorded calls but keeps the implementations, so counts start at zero in each test.
    vi.clearAllMocks();
    // Vitest runs the returned function after the test.
    return () => api.close();
  });

  test("a site arrives as it was, and goes on", async () => {
    // Pins the number of tables in a dump: one that is added or dropped shows here first.
    expect(Object.keys(dump)).toHaveLength(23);
    // An event that waits in the target before the load. The dump brings its own controllers, and
    // afterwards the count is 0.
    await models.WaitingAccessEvent.table.insert({ event: {} });
    expect(await load(api, dump)).toMatchObject({ status: 200, messageCode: "IMPORT_DATA_OK" });
    const arrived = await dumpOf(api);
    const [controller] = dump.Controller ?? [];
    // What the doors have written since the dump would be lost otherwise.
    expect(arrived).toEqual({ ...dump, Controller: [{ ...controller, readEventPointer: -1 }] });
    expect(await models.WaitingAccessEvent.table.count()).toBe(0);
    expect(await models.RequestedCardWrite.table.find()).toMatchObject([{ controllerId: 1, mode: "MANUAL" }]);
    // The call may come after the reply, hence the waiting. It carries the same mode as the stored
    // request, and the login of whoever loaded the dump.
    await vi.waitFor(() => expect(syncIdentifiers.mock.calls).toEqual([[{ mode: "MANUAL", user: "root" }]]));
    // The account has to be usable after the move, not just present: the password set on the
    // source opens a session on the target.
    expect((await api.browser().logIn("guard", "guard's")).status).toBe(200);

    // The dump brings a person with id 1 and writes that id itself. An insert without an id must
    // then get 2; a counter that hadn't moved along would give out 1 again and collide.
    const person = { fullName: "Boris", accessTypeSource: "department", isGuest: false, state: 1 };
    expect(await models.Employee.table.insert(person)).toMatchObject({ id: 2 });
    // The uploaded file is gone once the load has been answered.
    expect(readdirSync(join(dataDirectory, "import"))).toEqual([]);
  });

  test("a passage that isn't recorded yet comes along: its door counts as read up to there", async () => {
    const event = {
      cntrlId: 1,
      code: "000000C2448A",
      direction: 0,
      time: 1_790_000_000_000,
      type: { code: 2 },
    };
    // A dump lists the highest id first, so 8 stands before 7 and the same order is expected back.
    // `findAll` gives 7 before 8, hence the reversed list below.
    const waiting = [
      { id: 8, event },
      { id: 7, event: { ...event, code: null } },
    ];
    expect(await load(api, { ...dump, WaitingAccessEvent: waiting })).toMatchObject({ status: 200 });
    expect(await dumpOf(api)).toMatchObject({ ControllerEvent: [{ id: 1 }], WaitingAccessEvent: waiting });
    expect(await models.WaitingAccessEvent.table.findAll()).toMatchObject(waiting.toReversed());
  });

  test("people who are still coming in don't get between the rows of a load", async () => {
    const people = Array.from({ length: 100 }, (_, index) => ({
      fullName: `Person ${index}.`,
      shortName: "",
      accessTypeSource: "allow",
      isGuest: false,
      identifiers: [{ number: `A${index}`, identifierTypeId: 1, active: 1 }],
    }));
    // Not awaited on purpose: the import has to be under way while the dump is loaded.
    const coming = load(api, people, "people.json", api.root, "/import/workers/json");
    const isComing = () => api.journal.some(({ messageKey }) => messageKey === "IMPORT_DATA_START_OK");
    // The journal tells when the import has begun. Without this wait the dump could be loaded
    // before the first person, and the test would show nothing. The limit is ten seconds.
    await vi.waitFor(() => expect(isComing()).toBe(true), 10_000);
    expect(await load(api, dump)).toMatchObject({ messageCode: "IMPORT_DATA_OK" });
    expect(await coming).toMatchObject({ messageCode: "IMPORT_DATA_START_OK", data: { imported: 100 } });
    // All 100 people were reported as imported, yet the table holds the dump's cards alone. A card
    // written after the load would show up here.
    expect((await dumpOf(api)).Identifier).toEqual(dump.Identifier);
  });

  test("a card that the database refuses keeps nobody out", async () => {
    const person = { fullName: "Anna", shortName: "", accessTypeSource: "allow", isGuest: false };
    // The refused card, type 99, stands before the good one, which shows that the good one is
    // still tried. The person counts as imported, "A99" is reported, and "A1" is stored filled up
    // with zeros to twelve characters.
    const identifiers = [99, 1].map((identifierTypeId) => ({
      number: `A${identifierTypeId}`,
      identifierTypeId,
    }));
    const path = "/import/workers/json";
    const { data } = await load(api, [{ ...person, identifiers }], "people.json", api.root, path);
    expect(data).toMatchObject({ imported: 1, leftOut: [{ name: "Anna", card: "A99", reason: "invalid" }] });
    expect(await models.Employee.table.find()).toMatchObject([{ id: 1, fullName: "Anna" }]);
    expect(await models.Identifier.table.find()).toMatchObject([{ number: "0000000000A1", employeeId: 1 }]);
  });

  test("the first row that is refused undoes everything", async () => {
    await load(api, dump);
    // Makes the target differ from the dump. Otherwise a load that was carried out in part could
    // leave the same rows as one that was undone.
    await models.Employee.table.update({ fullName: "Anna Berg-Lund" }, { id: 1 });
    const before = await dumpOf(api);
    // The successful load above has called the mocks too; the checks at the end are about the
    // refused ones.
    vi.clearAllMocks();
    const [card] = dump.Identifier ?? [];
    // The third row repeats id 1 after two rows that fit, so something has been written by the
    // time of the refusal. The journal names the row by that id.
    const doubled = { ...dump, Identifier: [card, { ...card, id: 2, number: "00000000000A" }, card] };
    const refused = { status: 500, messageCode: "IMPORT_DATA_TO_TABLE_ERROR" };
    expect(await load(api, doubled)).toEqual({ ...refused, data: { failedTables: ["Identifier"] } });
    expect(api.journal.at(-1)?.message).toMatch(/ Identifier ID: \[1\] MESSAGE: \[/);

    // SQLite doesn't enforce the declared length of a text column, so this refusal exists in
    // PostgreSQL alone. Of the two people the journal names 7, the one whose name has 256
    // characters.
    if (to === "postgres") {
      const [person] = dump.Employee ?? [];
      const long = { ...dump, Employee: [person, { ...person, id: 7, fullName: "A".repeat(256) }] };
      expect(await load(api, long)).toEqual({ ...refused, data: { failedTables: ["Employee"] } });
      expect(api.journal.at(-1)?.message).toContain(" Employee ID: [7] MESSAGE: [value too long");
    }
    expect(await dumpOf(api)).toEqual(before);
    expect(doors.reloadConverters).not.toHaveBeenCalled();
    expect(syncIdentifiers).not.toHaveBeenCalled();
  });

  test("old rows don't keep the others from moving", async () => {
    const [[controller], [hours], [period], zones] = [
      dump.Controller ?? [],
      dump.Schedule ?? [],
      dump.ModePeriods ?? [],
      dump.Entity ?? [],
    ];
    // One flaw for each table: a parent, a department and a controller with id 77, which the dump
    // doesn't hold, and an empty text as a time.
    const old = {
      ...dump,
      Entity: [...zones, { ...zones[0], id: 3, parentId: 77 }],
      Controller: [{ ...controller, lockOpenTime: "", readEventPointer: 16 }],
      Schedule: [hours, { ...hours, id: 2, departmentId: 77 }],
      ModePeriods: [{ ...period, id: 2, cntrlId: 77 }, period],
    };
    expect(await load(api, old)).toMatchObject({ status: 200 });
    const arrived = await dumpOf(api);
    // Zone 3 loses the parent that doesn't exist, while zone 1 keeps its parent 2. Mending touches
    // the broken reference and leaves the row's other values.
    expect(arrived.Entity).toMatchObject([
      { id: 3, parentId: null },
      { id: 2, parentId: null },
      { id: 1, parentId: 2 },
    ]);
    expect(arrived.Controller).toMatchObject([{ lockOpenTime: null, readEventPointer: 16 }]);
    expect(arrived.Schedule).toMatchObject([
      { id: 2, departmentId: null },
      { id: 1, departmentId: 1 },
    ]);
    // The period of controller 77 is left out altogether, where the schedule of department 77
    // stayed with null.
    expect(arrived.ModePeriods).toMatchObject([{ id: 1 }]);
    const told = api.journal.filter(({ message }) => message?.includes("TABLE:"));
    // Cuts off what stands before "TABLE". Four lines are expected, so a table whose rows all fit
    // isn't mentioned.
    expect(told.map(({ message }) => message?.replace(/.*TABLE/, "TABLE"))).toEqual([
      "TABLE: [Entity] MENDED: [1] LEFT OUT: [0]",
      "TABLE: [Controller] MENDED: [1] LEFT OUT: [0]",
      "TABLE: [Schedule] MENDED: [1] LEFT OUT: [0]",
      "TABLE: [ModePeriods] MENDED: [0] LEFT OUT: [1]",
    ]);
  });

  test("a record that an older version has read late takes nobody back", async () => {
    // Takes two columns out of the passage, so the rows below arrive without them. The default
    // `{}` keeps the destructuring from failing on an empty list.
    const [{ instant, hasGoneOn, ...passage } = {}] = dump.AccessGateWayEvent ?? [];
    const admission = { ...passage, type: 2 };
    // Id 3 is the later row but the earlier passage: 1000 against 30,000. The person's last event
    // must be id 2, so time decides and not the id.
    const journal = [
      { ...admission, id: 3, time: 1000 },
      { ...admission, id: 2, time: 30_000 },
    ];
    expect(await load(api, { ...dump, AccessGateWayEvent: journal })).toMatchObject({ status: 200 });
    expect(await models.AccessGateWayEvent.getLastEventByWorker([1])).toMatchObject({ data: [{ id: 2 }] });
  });

  test("tables that a dump lacks keep their rows, and journals concern no door", async () => {
    await load(api, dump);
    // Waits for the first load's call, so that the count at the end can't be blurred by one that
    // arrives late.
    await vi.waitFor(() => expect(syncIdentifiers).toHaveBeenCalledOnce());
    await models.WaitingAccessEvent.table.insert({ event: {} });
    const [passage] = dump.AccessGateWayEvent ?? [];
    // An empty list counts like a missing table: the person with id 1 stays, although `Employee`
    // is named.
    const journal = { Employee: [], AccessGateWayEvent: [{ ...passage, id: 9 }] };
    expect(await load(api, journal)).toMatchObject({ status: 200 });
    expect(await dumpOf(api)).toMatchObject({ Employee: [{ id: 1 }], AccessGateWayEvent: [{ id: 9 }] });
    expect(await models.WaitingAccessEvent.table.count()).toBe(1);
    // These counts cover both loads. `syncIdentifiers` had its one call before the journal was
    // sent, so the second load adds none.
    expect(doors.reloadConverters).toHaveBeenCalledTimes(2);
    expect(syncIdentifiers).toHaveBeenCalledOnce();
  });

  test("a fire ends a load", async () => {
    const before = await dumpOf(api);
    // Lets the fire break out in the middle of a load. The rows are still deleted, so there is
    // something to bring back when the load is given up.
    const empty = vi.spyOn(models.Converter, "empty").mockImplementation(async () => {
      doors.mode = "FIRE";
      return models.Converter.table.delete().then((data) => ({ status: "OK", message: "", data }));
    });
    const locked = { status: 423, messageCode: "FIRE_MODE_CONTROL_LOCKED", data: { fireLock: true } };
    expect(await load(api, dump)).toEqual(locked);
    // Shows that the load had really begun and wasn't turned away at the start.
    expect(empty).toHaveBeenCalledOnce();
    empty.mockRestore();
    expect(await dumpOf(api)).toEqual(before);
    // The mode is still "FIRE", and a new load gets the same answer.
    expect(await load(api, dump)).toEqual(locked);
  });
});

describe("over HTTP", () => {
  let api: Api;

  beforeAll(async () => {
    api = await serveApi();
    await insertSite(models);
    return () => api.close();
  });

  test("whole dumps are for administrators alone", async () => {
    await models.User.add({ login: "anna", password: "anna's", role: "accountant" });
    const anna = api.browser();
    await anna.logIn("anna", "anna's");
    // Taken after the account was added, since the dump holds the users as well.
    const before = await dumpOf(api);
    const refused = { status: 403, messageCode: "FORBIDDEN" };
    expect(await anna.get("/export")).toMatchObject({ status: 403, body: { messageCode: "FORBIDDEN" } });
    expect(await load(api, { Employee: before.Employee }, "dump.json", anna)).toMatchObject(refused);
    // The list of people stays open to her; the guard stands before whole dumps.
    expect((await anna.get("/export/workers/json")).status).toBe(200);
  });

  test("a dump that would take the doors away without bringing any is refused", async () => {
    const before = await dumpOf(api);
    const { Converter, Entity, Employee } = before;
    // The second part names no converter and is refused too. In the third an empty list of
    // controllers counts as none.
    for (const part of [{ Converter }, { Entity, Employee }, { Converter, Controller: [] }])
      expect(await load(api, part)).toMatchObject({ messageCode: "IMPORT_DATA_ERROR_WITHOUT_CONTROLLERS" });
    expect(await dumpOf(api)).toEqual(before);
  });

  // The name is compared by its last four letters, in lower case and without a dot: "dump.JSON" is
  // refused, while "dumpjson" passes and its empty record loads nothing. Whatever the answer, the
  // site must stay as it was.
  test.each([
    ["people", "[{}]", "dump.json", "IMPORT_DATA_ERROR_INVALID_DATA"],
    ["another program's", '{"port":5870,"orders":[{"id":1}]}', "dump.json", "IMPORT_DATA_ERROR_INVALID_DATA"],
    ["no rows", '{"Employee":[5]}', "dump.json", "IMPORT_DATA_ERROR_INVALID_DATA"],
    ["a cut file", '{"Employee":[{"id":1}', "dump.json", "UNEXPTED_ERROR"],
    ["a sheet", "{}", "dump.JSON", "IMPORT_DATA_ERROR_WRONG_FILE_TYPE"],
    ["nothing to load", "{}", "dumpjson", "IMPORT_DATA_OK"],
  ])("%s: %s in %s is answered with %s", async (_, content, name, messageCode) => {
    const before = await dumpOf(api);
    expect(await load(api, content, name)).toMatchObject({ messageCode });
    expect(await dumpOf(api)).toEqual(before);
  });
});
