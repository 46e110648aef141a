/*
 * Sends requests for people, guests and access cards to a served API and compares the replies with
 * the database rows, the journal, the photo directories and the events of the Parameter model. The
 * suite runs once per database dialect; its tests share one API, one core object and one event
 * listener. Four tables are emptied before each test, which then builds its own people and cards
 * through addPerson and addCard. Both go through ask, which also checks that no PIN leaks, while
 * cardOf and historyOf read back what became of a card. What other tables, core and the upload
 * directories hold isn't reset between tests.
 */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, test } from "vitest";
import { AccessGateWayClass } from "../src/core/accessGatewayClass.ts";
import type { Core } from "../src/core/registry.ts";
import { models } from "../src/models/index.ts";
import { serveApi } from "./support/api.ts";
import { dialects } from "./support/database.ts";
import { dataDirectory } from "./support/dataDirectory.ts";
import { listenTo } from "./support/events.ts";
import { setUp } from "./support/setUp.ts";

/**
 * In milliseconds (60 × 60 × 1000), so it can be added to Date.now().
 */
const HOUR = 3_600_000;

/**
 * The declared type and the base64 form are both in order; the decoded bytes are plain text, so a
 * refusal has to come from looking at the content.
 */
const noPicture = { type: "image/png", raw: `data:image/png;base64,${btoa("some text")}` };
/**
 * The six bytes are the signature a GIF file starts with. That is enough to be accepted as a
 * picture, and short enough to compare whole when the photo is fetched again.
 */
const photo = { type: "image/gif", raw: `data:image/gif;base64,${btoa("GIF89a")}` };
/**
 * Stored as one rule whose accessTypeSource is "ever", which the tests look for when they check
 * that old rules have survived.
 */
const everywhere = { accessType: "allow", workZone: "yes", access: "ever" };
/**
 * Holds values as a form sends them: the rate "1 234,5" is read back as 12345 and the empty sex as
 * null. Spread it and override single fields to get a variant.
 */
const anna = {
  fullName: "Anna Berg",
  shortName: "A. Berg",
  personalRate: "1 234,5",
  sex: "",
  isGuest: false,
};

/**
 * Lists the directory afresh on each call, so results from before and after a request can be
 * compared. readdirSync throws if the directory doesn't exist yet.
 */
const photos = () => readdirSync(join(dataDirectory, "uploads/employees-avatar"));

/* What personnel staff and guards do with people and cards. */
describe.each(dialects)("%s", (dialect) => {
  const AccessGateWay = new AccessGateWayClass(models);
  // The API keeps using this same object, so a test can add further parts to it after the server
  // has started, as the one about the tables does.
  const core: Core = { AccessGateWay };
  let api: Awaited<ReturnType<typeof serveApi>>;
  let office: number;
  let yard: number;
  let heard: ReturnType<typeof listenTo>;

  setUp(async () => {
    api = await serveApi(core, dialect);
    heard = listenTo(models.Parameter);
    return api.close;
  });
  // The ids of office and yard change from test to test, so read them inside a test and not while
  // the suite is being defined. The listener is drained last, which keeps events of this
  // preparation out of what a test hears.
  beforeEach(async () => {
    for (const name of ["Employee", "Identifier", "Department", "Entity"] as const)
      await models[name].empty();
    const department = { name: "Office", accessTypeSource: "allow" };
    office = (await models.Department.table.insert(department)).id;
    yard = (await models.Entity.table.insert({ name: "Yard", color: "#00ff00", state: 1 })).id;
    // Setting the length empties the array in place, so api.journal goes on being the same array.
    api.journal.length = 0;
    heard.take();
  });

  /** What a request is answered with. No reply ever holds a PIN. */
  async function ask<Data>(method: string, path: string, body?: object) {
    const reply = await api.send<Data>(method, path, body);
    // Searches the serialised reply for the property name, so a PIN nested at any depth is caught,
    // even one that is null. Requests sent straight through api.root skip this check.
    expect(JSON.stringify(reply)).not.toContain("pinCode");
    return reply;
  }

  // Props are spread last and replace whole fields: personalSettings given here takes the place of
  // the default object and isn't merged with it. The reply isn't used for the id; it is taken from
  // the row with the highest one, so people must be added one after another, not in parallel.
  async function addPerson(props: object = {}): Promise<number> {
    const person = { ...anna, personalSettings: everywhere, ...props };
    expect(await ask("POST", "/worker", person)).toMatchObject({ messageCode: "EMPLOYEE_ADD_OK" });
    return (await models.Employee.table.findOne({}, [["id", "DESC"]]))?.id ?? 0;
  }

  async function addCard(number: string, props: object = {}): Promise<number> {
    const card = { number, active: true, ...props };
    const { data } = await ask<{ id: number }>("POST", "/identifier", card);
    // The PIN is written straight to the table, so that later replies about this card have
    // something to leak and the check in ask means something.
    await models.Identifier.table.update({ pinCode: 1234 }, { id: data.id });
    return data.id;
  }

  // Reads the row past the API, so deleted cards are found too and the stored state shows as a
  // number: 1 for an active card, 0 for an inactive one, 2 after a deletion.
  const cardOf = (id: number) => models.Identifier.table.findById(id);

  test("somebody is entered with everything at once, and found so", async () => {
    const card = await addCard("C2448A");
    const { id: reasonId } = await models.ReasonsLockMode.table.insert({
      fullTitel: "Leave",
      abbreviation: "L",
    });
    const now = Date.now();
    const leave = { reasonId, status: true, isIncludeReport: 0 };
    // The body also carries fields a client has no say in: state 2 is sent but 1 is read back, and
    // imgDist names a configuration file but ends up leading to the uploaded photo.
    const id = await addPerson({
      avatar: photo,
      personalSettings: {
        accessType: "entity",
        objectsSettings: [{ id: String(yard), workZone: "no", access: "schedule", activePeriod: 5 }],
      },
      selectedDepartments: [office],
      identifiers: { exist: [{ id: card, state: "exist" }], new: [] },
      periodsLockMode: [
        { ...leave, dateFrom: now - HOUR, dateTo: now + HOUR },
        { ...leave, dateFrom: now + HOUR, dateTo: now + 2 * HOUR },
      ],
      imgDist: "./config.json",
      id: 777,
      state: 2,
    });
    const { data } = await ask<{ imgDist: string }>("GET", `/worker/${id}`);
    // toMatchObject wants arrays of equal length, so this also proves that just one of the two
    // lock periods is listed, the active one. The card number has been padded with zeros to twelve
    // characters: C2448A became 000000C2448A.
    expect(data).toMatchObject({
      id,
      fullName: "Anna Berg",
      state: 1,
      sex: null,
      personalRate: 12345,
      accessTypeSource: "entity",
      identifiers: [{ id: card, number: "000000C2448A" }],
      parameters: [{ entityId: yard, accessTypeSource: "schedule", activePeriodMask: 5 }],
      selectedDepartments: [{ departmentsId: office }],
      departmentsInfo: [{ name: "Office", entities: [] }],
      periodsLockMode: [{ reasonName: "Leave", substatus: "ACTIVE" }],
      periodsLockModeQty: 1,
    });
    // The stored path starts with "./"; cutting off the dot leaves a path that can be requested
    // from the root.
    expect(await api.root.get(data.imgDist.slice(1))).toMatchObject({ status: 200, body: "GIF89a" });
  });

  test("a body that doesn't fit is refused before anything is written", async () => {
    const whole = { ...anna, personalSettings: everywhere };
    // Rows give the path, the expected key and the body. The body stands on both sides of the
    // comparison so that a failure shows which row it was.
    for (const [path, key, body] of [
      ["/worker", "NO_ARGUMENTS_ERROR", {}],
      ["/worker", "NO_ARGUMENTS_ERROR", { ...whole, personalRate: "abc" }],
      ["/worker", "NO_ARGUMENTS_ERROR", { ...whole, personalSettings: undefined }],
      ["/worker", "NO_ARGUMENTS_ERROR", { ...whole, personalSettings: { accessType: "entity" } }],
      ["/worker", "NO_ARGUMENTS_ERROR", { ...whole, identifiers: {} }],
      ["/worker", "EMPLOYEE_ADD_ERROR_INVALID_DATA", { ...whole, fullName: null }],
      ["/worker", "EMPLOYEE_ADD_ERROR_INVALID_DATA", { ...whole, avatar: noPicture }],
      ["/worker", "EMPLOYEE_ADD_ERROR_INVALID_DATA", { ...whole, avatar: { raw: "GIF89a" } }],
      ["/user", "SYSTEM_USER_ADD_ERROR_INVALID_DATA", { login: "ben", password: "x", avatarUser: noPicture }],
      ["/identifier", "IDENTIFIER_GUEST_ADD_ERROR", { number: "000000000000" }],
      ["/identifier", "IDENTIFIER_GUEST_ADD_ERROR", { active: true }],
      ["/identifier", "IDENTIFIER_GUEST_ADD_ERROR", { number: "no card" }],
      ["/guest", "INVALID_ARGUMENTS_ERROR", { argument: "add" }],
      ["/guest", "NO_ARGUMENTS_ERROR", { argument: "add-guest", fullName: "Carl" }],
    ] as const)
      expect([body, await ask("POST", path, body)]).toMatchObject([body, { status: 500, messageCode: key }]);
    // Both tables were empty at the start, so a zero proves that none of the refused requests left
    // a row behind.
    expect(await models.Employee.table.count()).toBe(0);
    expect(await models.Identifier.table.count()).toBe(0);

    // The tables are still empty here, so ids such as 777 are well formed but belong to nobody,
    // while "abc" is no id at all.
    for (const [method, path, key] of [
      ["GET", "/worker/abc", "NO_ARGUMENTS_ERROR"],
      ["GET", "/worker/777", "EMPLOYEE_GET_ERROR_NOT_FOUND"],
      ["PUT", "/worker/abc", "EMPLOYEE_UPDATE_ERROR_EMPTY_DATA"],
      ["PUT", "/worker/0", "EMPLOYEE_UPDATE_ERROR_NOT_FOUND"],
      ["DELETE", "/worker/777", "EMPLOYEE_DELETE_ERROR"],
      ["DELETE", "/employee/avatar/delete/777", "EMPLOYEE_UPDATE_ERROR_NOT_FOUND"],
      ["PUT", "/employee/restore/1", "NO_ARGUMENTS_ERROR"],
    ] as const) {
      // Id 0 gets a complete body, so the refusal is about the missing person and not about
      // missing data. The other rows send none.
      const body = path === "/worker/0" ? whole : undefined;
      expect([path, await ask(method, path, body)]).toMatchObject([path, { messageCode: key }]);
    }
  });

  test("whoever can't get the rules isn't added, or keeps the old ones and the cards", async () => {
    // Well formed, but no such zone was created. The request therefore passes the check of the
    // body and fails later, when the rules are to be stored: the answer is EMPLOYEE_ADD_ERROR, not
    // NO_ARGUMENTS_ERROR.
    const unknownZone = { id: 777, workZone: "no", access: "ever" };
    const broken = { accessType: "entity", objectsSettings: [unknownZone] };
    const refused = { ...anna, personalSettings: broken };
    expect(await ask("POST", "/worker", refused)).toMatchObject({ messageCode: "EMPLOYEE_ADD_ERROR" });
    expect(await models.Employee.table.count()).toBe(0);

    const card = await addCard("1");
    const id = await addPerson({ identifiers: { exist: [{ id: card }] } });
    // Besides the broken rules this asks for a new department and, with the empty list, for all
    // cards to be taken away. Neither may stick once the rules fail, so the edit has to work as a
    // whole or not at all.
    const change = { ...refused, selectedDepartments: [office], identifiers: { exist: [] } };
    expect(await ask("PUT", `/worker/${id}`, change)).toMatchObject({ messageCode: "EMPLOYEE_UPDATE_ERROR" });
    expect(await ask("GET", `/worker/${id}`)).toMatchObject({
      data: {
        accessTypeSource: "allow",
        parameters: [{ accessTypeSource: "ever" }],
        selectedDepartments: [],
        identifiers: [{ id: card }],
      },
    });
  });

  test("an edit replaces what it names, and the doors hear of new rules", async () => {
    const [own, lost, theirs] = [await addCard("1"), await addCard("2"), await addCard("3")];
    const id = await addPerson({ identifiers: { exist: [{ id: own }, { id: lost }] }, comment: "Tall" });
    const other = await addPerson({ fullName: "Boris Zorn", identifiers: { exist: [{ id: theirs }] } });
    // The card is deleted while its holder still has it, which sets up the later check that a
    // deleted card can't be handed out through an edit.
    await ask("DELETE", `/identifier/${lost}`);
    // Drops what adding the two people raised, so the next take returns just the events of the
    // edit.
    heard.take();

    const department = { accessType: "department" };
    // Name, comment and cards are left out and must stay as they are. A rate that is present but
    // empty isn't the same as one left out: it becomes 0.
    const change = { personalRate: "", personalSettings: department, selectedDepartments: [office] };
    expect(await ask("PUT", `/worker/${id}`, change)).toMatchObject({ messageCode: "EMPLOYEE_UPDATE_OK" });
    expect(heard.take()).toEqual(["PARAMETER_UPDATE OK"]);
    // Taking the events leaves results alone, so the payload of the last one can still be read
    // here.
    expect(heard.results.at(-1)).toMatchObject({ data: { employeeId: id } });
    const kept = { fullName: "Anna Berg", comment: "Tall", personalRate: 0, isGuest: false };
    // With access by department the person's own rules are gone, hence no parameters. The deleted
    // card isn't listed, though nothing in the edit mentioned cards.
    expect(await ask("GET", `/worker/${id}`)).toMatchObject({
      data: { ...kept, parameters: [], identifiers: [{ id: own }], selectedDepartments: [{}] },
    });

    // The list names a card held by somebody else and a deleted one, and omits the person's own.
    // The first moves over, the second is passed over, and the third is released.
    const cards = { identifiers: { exist: [{ id: theirs }, { id: lost }] }, selectedDepartments: [] };
    await ask("PUT", `/worker/${id}`, { ...change, ...cards });
    expect(await ask("GET", `/worker/${id}`)).toMatchObject({
      data: { identifiers: [{ id: theirs }], selectedDepartments: [] },
    });
    // A card released by an edit stays active, unlike one released because its holder is removed,
    // which ends up with 0.
    expect(await cardOf(own)).toMatchObject({ employeeId: null, active: 1 });
    expect(await cardOf(lost)).toMatchObject({ employeeId: null, active: 2 });
    expect(await ask("GET", `/worker/${other}`)).toMatchObject({ data: { identifiers: [] } });
  });

  test("of the photos only the one in use stays, and no request names a file", async () => {
    const id = await addPerson({ avatar: photo });
    // Taken after the person was added, so it already includes their first photo.
    const before = photos();
    const change = { ...anna, avatar: photo, personalSettings: everywhere };
    await ask("PUT", `/worker/${id}`, change);
    // The same picture sent again is stored under a new name and the former file goes: one new
    // name, and the total unchanged.
    const [current, ...others] = photos().filter((name) => !before.includes(name));
    expect([photos().length, others]).toEqual([before.length, []]);
    // The edit is refused for its empty name although it brings a photo, so the file in use must
    // survive it.
    await ask("PUT", `/worker/${id}`, { ...change, fullName: null });
    expect(photos()).toContain(current);
    const unknownZone = { id: 777, workZone: "no", access: "ever" };
    const refused = { ...change, personalSettings: { accessType: "entity", objectsSettings: [unknownZone] } };
    expect(await ask("POST", "/worker", refused)).toMatchObject({ messageCode: "EMPLOYEE_ADD_ERROR" });
    // The person was refused after their photo had passed the check, and no file of theirs may
    // remain.
    expect(photos()).toHaveLength(before.length);

    // Accounts aren't emptied between tests, and the dialect in the login gives each run of the
    // suite its own.
    const account = { login: `guard ${dialect}`, password: "secret", role: "security", avatarUser: photo };
    await ask("POST", "/user", account);
    const [picture = ""] = readdirSync(join(dataDirectory, "uploads/user-avatar"));
    const imgDist = `./uploads/user-avatar/${picture}`;
    // Points the person at an account's picture, first through a request and then directly in the
    // table. The second way makes sure that the deletion below meets such a path: it has to clear
    // the field yet leave a file outside the employees' directory alone.
    await ask("PUT", `/worker/${id}`, { ...change, avatar: undefined, imgDist });
    await models.Employee.table.update({ imgDist }, { id });
    expect(await ask("DELETE", `/employee/avatar/delete/${id}`)).toMatchObject({
      messageCode: "EMPLOYEE_UPDATE_OK",
    });
    expect(await ask("GET", `/worker/${id}`)).toMatchObject({ data: { imgDist: null } });
    expect(readdirSync(join(dataDirectory, "uploads/user-avatar"))).toContain(picture);
  });

  test("whoever is removed loses the cards, and comes back without them", async () => {
    const card = await addCard("1");
    const id = await addPerson({ identifiers: { exist: [{ id: card }] } });
    // Forgets the entries from adding the card and the person, since the journal is compared as a
    // whole below.
    api.journal.length = 0;
    expect(await ask("DELETE", `/worker/${id}`)).toMatchObject({ messageCode: "EMPLOYEE_DELETE_OK" });
    // Order matters: the cards are released first, recorded under "core", and then the removal
    // itself under the user who asked for it.
    expect(api.journal).toMatchObject([
      { messageKey: "IDENTIFIERS_REMOVE_TO_WORKER_OK", user: "core", module: "EMPLOYEES_CLASS" },
      { messageKey: "EMPLOYEE_DELETE_OK", user: "root", subModule: "DELETE_EMPLOYEE" },
    ]);
    expect(await cardOf(card)).toMatchObject({ employeeId: null, active: 0 });
    // Polled because the history entry may turn up after the reply. It names the former holder
    // even though the card no longer points to anybody.
    await expect
      .poll(async () => (await historyOf(card))[0])
      .toEqual(["IDENTIFIER_DELETE_EMPLOYEE_OK", "Anna Berg"]);
    const edit = { ...anna, personalSettings: everywhere };
    expect(await ask("PUT", `/worker/${id}`, edit)).toMatchObject({
      messageCode: "EMPLOYEE_UPDATE_ERROR_THIS_EMPLOYEE_DELETE",
    });
    const owner = { employeeId: id, active: true };
    expect(await ask("PUT", `/identifier/${card}`, owner)).toMatchObject({
      messageCode: "IDENTIFIER_UPDATE_ERROR_THIS_EMPLOYEE_DELETE",
    });
    // The comment is required; a restore without a body is refused with NO_ARGUMENTS_ERROR in an
    // earlier test.
    expect(await ask("PUT", `/employee/restore/${id}`, { comment: "Back" })).toMatchObject({
      messageCode: "EMPLOYEE_RESTORE_OK",
    });
    expect(await ask("GET", `/worker/${id}`)).toMatchObject({ data: { state: 1, identifiers: [] } });
  });

  // Builds the query of a table page: ten rows from the first on, sorted descending by its single
  // column. Some pages name the column under "data", the movements page under "name". The search
  // text goes in unencoded, so callers write a blank as %20.
  const table = (column: string, key: "data" | "name" = "data", search = "") =>
    `draw=3&start=0&length=10&search[value]=${search}&order[0][column]=0&order[0][dir]=desc&columns[0][${key}]=${column}`;

  /** What a card went through, the newest first, each with the person it names. */
  async function historyOf(card: number) {
    // The rows sit in data.data, since the table's own envelope is wrapped in that of the reply.
    // At most ten entries come back, and the name is an empty string where an entry concerns no
    // person.
    const { data } = await ask<{
      data: { codeEvent: string; user: string; employee: { fullName: string } }[];
    }>("GET", `/identifier/history/${card}?${table("time")}`);
    return data.data.map(({ codeEvent, employee }) => [codeEvent, employee.fullName]);
  }

  test("a guest card that is lent to two visitors at once goes to one of them", async () => {
    const card = await addCard("A2", { isGuest: true });
    const now = Date.now();
    const terms = { validFrom: now - HOUR, validTo: now + HOUR, isActiveInTheZone: 1, idDepartment: office };
    const lend = (fullName: string) =>
      ask("POST", "/guest", { ...terms, argument: "add-guest", identifier: card, fullName });
    // Both requests are under way before either answer is awaited, so they compete for the card.
    const answers = await Promise.all(["Carl", "Dora"].map(lend));
    // Sorted because either visitor may win; the expected keys are in alphabetical order.
    expect(answers.map(({ messageCode }) => messageCode).sort()).toEqual([
      "IDENTIFIER_ADD_TO_GUEST_OK",
      "IDENTIFIER_OCCUPIED_BY_ANOTHER_ERROR",
    ]);
    // The visitor who lost mustn't remain as a person without a card.
    expect(await models.Employee.table.count()).toBe(1);
  });

  test("a guest card that comes back while somebody prolongs it stays back", async () => {
    const employeeId = await addPerson({ isGuest: true });
    const card = await addCard("A3", { isGuest: true, employeeId });
    const longer = { validFrom: Date.now() - HOUR, validTo: Date.now() + HOUR, isActiveInTheZone: 0 };
    const path = `/identifier/guest/${card}`;
    // Either request may come first and both succeed. If the card is returned first, prolonging it
    // must not bring back the holder or make it active again, so the end state is the same both
    // ways.
    const answers = await Promise.all([ask("DELETE", path), ask("PUT", path, longer)]);
    expect(answers).toMatchObject([{ status: 200 }, { status: 200 }]);
    expect(await cardOf(card)).toMatchObject({ employeeId: null, active: 0 });
  });

  test("a card doesn't stay with somebody who is removed just when it is given away", async () => {
    const card = await addCard("A5");
    const employeeId = await addPerson();
    // A function, so that the request starts together with the removal and not before it.
    const give = () => ask("PUT", `/identifier/${card}`, { employeeId, active: true });
    // The answers aren't compared, as they depend on which comes first: a card given before the
    // removal is taken away by it, and one given afterwards has to be refused.
    await Promise.all([ask("DELETE", `/worker/${employeeId}`), give()]);
    expect(await cardOf(card)).toMatchObject({ employeeId: null });
  });

  test("a guest card goes to nobody who was removed while the page was open", async () => {
    const card = await addCard("A4", { isGuest: true, active: 0 });
    const terms = { identifier: card, validFrom: 1, validTo: HOUR, isActiveInTheZone: 1 };
    const idGuest = await addPerson({ isGuest: true });
    const idEmployee = await addPerson({ fullName: "Boris Zorn" });
    // Both ids were valid when the terms were put together and are stale by the time the card is
    // lent. Visitors and employees have separate routes, so both are tried, each with its own key.
    for (const id of [idGuest, idEmployee]) await ask("DELETE", `/worker/${id}`);
    expect(await ask("POST", "/guest", { ...terms, argument: "select-guest", idGuest })).toMatchObject({
      messageCode: "GUEST_GET_ERROR_NOT_FOUND",
    });
    expect(await ask("POST", "/employee/identifier", { ...terms, idEmployee })).toMatchObject({
      messageCode: "EMPLOYEE_GET_ERROR_NOT_FOUND",
    });
    expect(await cardOf(card)).toMatchObject({ active: 0, employeeId: null });
  });

  test("a guest card goes to a visitor and comes back", async () => {
    const now = Date.now();
    const added = await ask<{ id: number }>("POST", "/identifier/guest", {
      number: "A1",
      identifierTypeId: "2",
    });
    const card = added.data.id;
    expect(added.data).toMatchObject({ number: "0000000000A1", active: 0, isGuest: true, employeeId: null });
    const terms = { validFrom: now - HOUR, validTo: now + HOUR, isActiveInTheZone: 1 };
    const visitor = {
      argument: "add-guest",
      fullName: "Carl Guest",
      documentNumber: "AB 1",
      idDepartment: office,
    };
    // The body is spread last, so a caller can override the terms or blank out the card with
    // undefined.
    const lend = (body: object) => ask("POST", "/guest", { ...terms, identifier: card, ...body });
    // A start of 0 counts as missing, not as a moment in 1970.
    expect(await lend({ ...visitor, validFrom: 0 })).toMatchObject({ messageCode: "NO_ARGUMENTS_ERROR" });
    expect(await lend({ ...visitor, identifier: undefined })).toMatchObject({
      messageCode: "IDENTIFIER_GET_ERROR_NOT_FOUND",
    });
    expect(await lend(visitor)).toMatchObject({ status: 200, messageCode: "IDENTIFIER_ADD_TO_GUEST_OK" });
    // Without a filter this finds the right person only because the refused attempts above added
    // nobody. The document number is kept as personalNumber, and access follows the department.
    const guest = await models.Employee.table.findOne();
    expect(guest).toMatchObject({ personalNumber: "AB 1", isGuest: true, accessTypeSource: "department" });
    expect(await cardOf(card)).toMatchObject({ active: 1, employeeId: guest?.id, isActiveInTheZone: true });
    expect(await lend(visitor)).toMatchObject({ messageCode: "IDENTIFIER_OCCUPIED_BY_ANOTHER_ERROR" });

    const longer = { ...terms, validTo: now + 2 * HOUR };
    expect(await ask("PUT", `/identifier/guest/${card}`, longer)).toMatchObject({
      messageCode: "GUEST_UPDATE_IDENTIFIER_OK",
    });
    const lent = { active: 1, employeeId: guest?.id, validTo: now + 2 * HOUR };
    expect(await cardOf(card)).toMatchObject(lent);
    // The page of another desk still shows who had it before.
    for (const method of ["PUT", "DELETE"])
      expect(await ask(method, `/identifier/guest/${card}`, { ...terms, employeeId: 999 })).toMatchObject({
        status: 409,
        messageCode: "RECORD_UPDATE_ERROR_OUTDATED",
      });
    expect(await cardOf(card)).toMatchObject(lent);
    expect(await ask("DELETE", `/identifier/guest/${card}`)).toMatchObject({
      messageCode: "GUEST_PICK_UP_IDENTIFIER_OK",
    });
    expect(await cardOf(card)).toMatchObject({ active: 0, employeeId: null, isActiveInTheZone: false });
    // Newest first. The entries from before the lending name nobody, and neither the refused
    // attempts nor the outdated requests have left a trace.
    await expect
      .poll(() => historyOf(card))
      .toEqual([
        ["GUEST_PICK_UP_IDENTIFIER_OK", "Carl Guest"],
        ["GUEST_UPDATE_IDENTIFIER_OK", "Carl Guest"],
        ["IDENTIFIER_ADD_TO_GUEST_OK", "Carl Guest"],
        ["IDENTIFIER_UPDATE_OK", ""],
        ["IDENTIFIER_GUEST_ADD_OK", ""],
      ]);

    // The card is free again, but the visitor stayed on file after returning it, so adding the
    // same one a second time fails and the card must not be lent on the way.
    expect(await lend(visitor)).toMatchObject({ messageCode: "GUEST_ADD_ERROR" });
    expect(await cardOf(card)).toMatchObject({ active: 0, employeeId: null });

    // From here on the kinds are mixed up: an employee on the visitors' route, a visitor on the
    // employees' route, and finally an ordinary card where a guest card is due.
    const idEmployee = await addPerson();
    expect(await lend({ argument: "select-guest", idGuest: idEmployee })).toMatchObject({
      messageCode: "GUEST_ID_NOT_GUEST_ERROR",
    });
    const forEmployee = { ...terms, identifier: card, idEmployee };
    expect(
      await ask("POST", "/employee/identifier", { ...forEmployee, idEmployee: guest?.id }),
    ).toMatchObject({
      messageCode: "EMPLOYEE_ID_NOT_EMPLOYEE_ERROR",
    });
    expect(await ask("POST", "/employee/identifier", forEmployee)).toMatchObject({
      messageCode: "IDENTIFIER_ADD_TO_EMPLOYEE_OK",
    });
    const ordinary = { ...forEmployee, identifier: await addCard("B2") };
    expect(await ask("POST", "/employee/identifier", ordinary)).toMatchObject({
      messageCode: "IDENTIFIER_NOT_GUEST_ERROR",
    });
  });

  test("the life of a card, which a controller may hold to its end", async () => {
    const [first, second] = [await addPerson(), await addPerson({ fullName: "Boris Zorn" })];
    // The owner's id goes in as text and the mode as a word; they come back as a number and as 5.
    const card = await addCard("12ab34", { employeeId: String(first), modeType: "word" });
    expect(await ask("GET", `/identifier/${card}`)).toMatchObject({
      data: { number: "00000012AB34", modeType: 5, active: 1, employeeId: first },
    });
    // The first card was entered as "12ab34". It is the same number once in capitals and padded,
    // so duplicates are found by the stored form.
    expect(await ask("POST", "/identifier", { number: "00000012AB34" })).toMatchObject({
      status: 500,
      messageCode: "INDENTIFIER_ADD_ERROR_ALREADY_EXIST",
      data: undefined,
    });
    // State 2 belongs to deleted cards and can't be set by an edit: 0 is stored instead.
    const edit = { active: 2, modeType: "3", employeeId: second };
    expect(await ask("PUT", `/identifier/${card}`, edit)).toMatchObject({
      messageCode: "IDENTIFIER_UPDATE_OK",
    });
    expect(await cardOf(card)).toMatchObject({ active: 0, modeType: 3, employeeId: second });
    // The single edit that changed the holder leaves three entries: taken from the first, given to
    // the second, and the update itself.
    await expect
      .poll(() => historyOf(card))
      .toEqual([
        ["IDENTIFIER_UPDATE_OK", "Boris Zorn"],
        ["IDENTIFIER_ADD_TO_EMPLOYEE_OK", "Boris Zorn"],
        ["IDENTIFIER_DELETE_EMPLOYEE_OK", "Anna Berg"],
        ["IDENTIFIER_ADD_OK", "Anna Berg"],
      ]);
    // The oldest entry gives the moment the card was created. Asked about that time, holderAt has
    // to name the first owner although it is handed the present one.
    const added = await models.IdentifierLog.table.findOne({ identifierId: card }, [["id", "ASC"]]);
    const then = models.IdentifierLog.holderAt({ id: card, employeeId: second }, added?.time ?? 0);
    expect(await then).toEqual({ employeeId: first, hasChangedHands: true });

    // The rows build on each other and must stay in this order. The card starts inactive, so
    // ACTIVE works once and fails when repeated, and the last edit fails because the row before it
    // deleted the card.
    for (const [method, path, body, key] of [
      ["PUT", "/active", { active: "active" }, "NO_ARGUMENTS_ERROR"],
      ["PUT", "/active", { active: "ACTIVE" }, "IDENTIFIER_STAT_ACTIVE_UPDATE_OK"],
      ["PUT", "/active", { active: "ACTIVE" }, "IDENTIFIER_STAT_UPDATE_ERROR"],
      ["PUT", "/active", { active: "DISABLED" }, "IDENTIFIER_STAT_DISABLED_UPDATE_OK"],
      ["DELETE", "", {}, "IDENTIFIER_DELETE_OK"],
      ["PUT", "", edit, "IDENTIFIER_UPDATE_ERROR"],
    ] as const)
      expect(await ask(method, `/identifier/${card}${path}`, body)).toMatchObject({ messageCode: key });
    // The one card there is has been deleted, so it doesn't count as free.
    expect(await ask("GET", "/identifiers/free")).toMatchObject({ status: 204 });
    const restore = `/identifier/restore/${card}`;
    expect(await ask("PUT", restore, { comment: "" })).toMatchObject({
      data: { name: "NO_ARGUMENTS_ERROR" },
    });
    expect(await ask("PUT", restore, { comment: "Found" })).toMatchObject({ status: 200 });
    // A restored card comes back inactive and without its last owner.
    expect(await cardOf(card)).toMatchObject({ active: 0, employeeId: null });

    const end = `/identifier/delete/${card}`;
    // Deleting for good works on a card that is already deleted; the restored one is refused until
    // the ordinary deletion on the next line.
    expect(await ask("DELETE", end)).toMatchObject({ messageCode: "IDENTIFIER_DELETE_ERROR" });
    await ask("DELETE", `/identifier/${card}`);
    expect(await ask("DELETE", end)).toMatchObject({ messageCode: "IDENTIFIER_DELETE_OK" });
    expect(await ask("GET", `/identifier/${card}`)).toMatchObject({ status: 404 });
  });

  test("the tables show people where they are, and cards with their owners", async () => {
    const card = await addCard("C2448A");
    const id = await addPerson({ selectedDepartments: [office], identifiers: { exist: [{ id: card }] } });
    const guest = await addPerson({ fullName: "Carl Guest", isGuest: true });
    const passage = {
      employeeId: id,
      entityId: yard,
      direction: 1,
      time: 5,
      type: 8,
      number: 1,
      displayFlag: true,
    };
    const record = await models.AccessGateWayEvent.table.insert(passage);
    // Whereabouts are read from this map, so storing the passage alone wouldn't give the person a
    // location. Zone names and colours come from entitiesMap, added next. Neither is reset between
    // tests.
    AccessGateWay.userMap.set(id, { ...record, exitZone: false });
    Object.assign(core, { WorkersMangement: { entitiesMap: await models.Entity.table.byId([yard]) } });

    // These pages answer with the bare table and not with the usual envelope, hence the direct
    // call and the body.
    const list = async (path: string) => (await api.root.get(path)).body;
    // The total of 2 includes the visitor, whom the employees' page then filters out. The draw
    // number is echoed as the text it arrived as.
    expect(await list(`/employees/employees?${table("fullName")}`)).toMatchObject({
      draw: "3",
      recordsTotal: 2,
      recordsFiltered: 1,
      data: [
        {
          id,
          avatarAnddirection: { direction: "OUTSIDE" },
          location: { entityName: "Yard", entityColor: "#00ff00", time: 5, exitZone: false },
          departments: ["Office"],
          identifiersInfo: { qtyIdentifier: 1, qtyActiveIdentifier: 1 },
        },
      ],
    });
    expect(await list(`/employees/all?${table("fullName", "data", "Guest")}`)).toMatchObject({
      data: [{ id: guest, location: { direction: "", entityName: "", entityColor: "", time: "" } }],
    });
    const nothing = { draw: "3", recordsTotal: 0, recordsFiltered: 0, data: [] };
    expect(await list(`/employees/removed?${table("fullName")}`)).toEqual(nothing);
    // A person can have several departments; the column is shown but can't be sorted by.
    expect(await api.root.get(`/employees/all?${table("departments")}`)).toMatchObject({
      status: 500,
      body: { message: "Wrong incoming data.", messageCode: "ERROR_INVALID_PARAMETER" },
    });

    expect(await ask("GET", `/employee/movements/${id}?${table("time", "name")}`)).toMatchObject({
      messageCode: "EMPLOYEE_EVENTS_GET_OK",
      data: { limit: "10", recordsTotal: 0, recordsFiltered: 1, data: [{ entityName: "Yard" }] },
    });
    expect(await ask("GET", `/employee/movements/${guest}?${table("time", "name")}`)).toMatchObject({
      data: nothing,
    });
    // Searching for ADD_OK leaves two entries, and descending order by code puts the one about the
    // department first.
    const history = `/employee/history/${id}?${table("codeEvent", "data", "ADD_OK")}`;
    const entries = [{ codeEvent: "EMPLOYEE_DEPARTMENT_ADD_OK" }, { user: "root" }];
    await expect
      .poll(() => ask("GET", history))
      .toMatchObject({ data: { recordsFiltered: 2, data: entries } });

    const cards = `/identifiers/filter/identifiers-with-owner?${table("employeeFullName", "data", "Berg")}`;
    // This reply carries no draw, unlike the empty one for guests below, and toEqual would fail on
    // an extra field.
    expect(await list(cards)).toEqual({
      recordsTotal: 1,
      recordsFiltered: 1,
      data: [expect.objectContaining({ id: card, employeeFullName: "Anna Berg", modeType: "SHORT" })],
    });
    expect(await list(`/identifiers/filter/guests?${table("number")}`)).toEqual(nothing);
  });

  test("a blank too many in a name or a search hides nobody", async () => {
    const id = await addPerson({ fullName: "Moss  Tina" });
    const found = (text: string) => api.root.get(`/employees/all?${table("fullName", "data", text)}`);
    // Tries blanks around the text and a doubled one inside it; both must find the name that was
    // entered with two blanks.
    for (const text of ["%20Moss%20Tina%20", "Moss%20%20Tina"])
      expect(await found(text)).toMatchObject({ body: { data: [{ id }] } });
    // The same name with the same two blanks must still be recognised as taken.
    const again = await ask("POST", "/worker", {
      ...anna,
      personalSettings: everywhere,
      fullName: "Moss  Tina",
    });
    expect(again).toMatchObject({ messageCode: "EMPLOYEE_ADD_ERROR" });
    // Three blanks this time, and through an edit, since names have to be tidied there as well as
    // on entry.
    const change = { ...anna, personalSettings: everywhere, fullName: "Moss   Ida" };
    await ask("PUT", `/worker/${id}`, change);
    expect(await found("Moss%20Ida")).toMatchObject({ body: { data: [{ id }] } });
  });

  test("pickers list people by name", async () => {
    const id = await addPerson({ selectedDepartments: [office] });
    const guest = await addPerson({ fullName: "Aaron Guest", isGuest: true });
    const removed = await addPerson({ fullName: "Boris Zorn" });
    await ask("DELETE", `/worker/${removed}`);
    // Expected ids are in order of full name, which puts the visitor first although they were
    // added second. Department 0 doesn't narrow the list: the person from the office appears under
    // it. Where nobody fits, the reply has no data at all, hence undefined and not an empty list.
    for (const [path, expected] of [
      ["all/short", [guest, id]],
      ["guests/short", [guest]],
      ["all/short/department/all", [guest, id, removed]],
      ["allRemoved/short/department/0", [removed]],
      ["employeesActive/short/department/0", [id]],
      [`all/short/department/${office}?includeSubDepartments=true`, [id]],
      [`guestsActive/short/department/${office}`, undefined],
    ] as const) {
      const { data } = await ask<{ id: number }[]>("GET", `/employees/${path}`);
      expect([path, data?.map((person) => person.id)]).toEqual([path, expected]);
    }
  });
});
