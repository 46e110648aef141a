import { readdirSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, beforeEach, describe, expect, test } from "vitest";
import { AccessGateWayClass } from "../src/core/accessGatewayClass.ts";
import { models } from "../src/models/index.ts";
import { serveApi } from "./support/api.ts";
import { dialects } from "./support/database.ts";
import { dataDirectory } from "./support/dataDirectory.ts";
import { listenTo } from "./support/events.ts";

const HOUR = 3_600_000;

const photo = { type: "image/png", raw: `data:image/png;base64,${Buffer.from("photo").toString("base64")}` };
const everywhere = { accessType: "allow", workZone: "yes", access: "ever" };
const anna = {
  fullName: "Anna Berg",
  shortName: "A. Berg",
  personalRate: "1 234,5",
  sex: "",
  isGuest: false,
};

const photos = () => readdirSync(join(dataDirectory, "uploads/employees-avatar"));

/* What personnel staff and guards do with people and cards. */
describe.each(dialects)("%s", (dialect) => {
  const AccessGateWay = new AccessGateWayClass(models);
  let api: Awaited<ReturnType<typeof serveApi>>;
  let office: number;
  let yard: number;
  let heard: ReturnType<typeof listenTo>;

  beforeAll(async () => {
    api = await serveApi({ AccessGateWay }, dialect);
    heard = listenTo(models.Parameter);
    return api.close;
  });
  beforeEach(async () => {
    for (const name of ["Employee", "Identifier", "Department", "Entity"] as const)
      await models[name].empty();
    const department = { name: "Office", accessTypeSource: "allow" };
    office = (await models.Department.table.insert(department)).id;
    yard = (await models.Entity.table.insert({ name: "Yard", color: "#00ff00", state: 1 })).id;
    api.journal.length = 0;
    heard.take();
  });

  /** What a request is answered with. No reply ever holds a PIN. */
  async function ask<Data>(method: string, path: string, body?: object) {
    const reply = await api.send<Data>(method, path, body);
    expect(JSON.stringify(reply)).not.toContain("pinCode");
    return reply;
  }

  async function addPerson(props: object = {}): Promise<number> {
    const person = { ...anna, personalSettings: everywhere, ...props };
    expect(await ask("POST", "/worker", person)).toMatchObject({ messageCode: "EMPLOYEE_ADD_OK" });
    return (await models.Employee.table.findOne({}, [["id", "DESC"]]))?.id ?? 0;
  }

  async function addCard(number: string, props: object = {}): Promise<number> {
    const card = { number, active: true, ...props };
    const { data } = await ask<{ id: number }>("POST", "/identifier", card);
    await models.Identifier.table.update({ pinCode: 1234 }, { id: data.id });
    return data.id;
  }

  const cardOf = (id: number) => models.Identifier.table.findById(id);

  test("somebody is entered with everything at once, and found so", async () => {
    const card = await addCard("C2448A");
    const { id: reasonId } = await models.ReasonsLockMode.table.insert({
      fullTitel: "Leave",
      abbreviation: "L",
    });
    const now = Date.now();
    const leave = { reasonId, status: true, isIncludeReport: 0 };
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
      ...{ imgDist: "./config.json", id: 777, state: 2 },
    });
    const { data } = await ask<{ imgDist: string }>("GET", `/worker/${id}`);
    expect(data).toMatchObject({
      ...{ id, fullName: "Anna Berg", state: 1, sex: null, personalRate: 12345, accessTypeSource: "entity" },
      identifiers: [{ id: card, number: "000000C2448A" }],
      parameters: [{ entityId: yard, accessTypeSource: "schedule", activePeriodMask: 5 }],
      selectedDepartments: [{ departmentsId: office }],
      departmentsInfo: [{ name: "Office", entities: [] }],
      periodsLockMode: [{ reasonName: "Leave", substatus: "ACTIVE" }],
      periodsLockModeQty: 1,
    });
    expect(await api.root.get(data.imgDist.slice(1))).toMatchObject({ status: 200, body: "photo" });
  });

  test("a body that doesn't fit is refused before anything is written", async () => {
    const whole = { ...anna, personalSettings: everywhere };
    for (const [path, key, body] of [
      ["/worker", "NO_ARGUMENTS_ERROR", {}],
      ["/worker", "NO_ARGUMENTS_ERROR", { ...whole, personalRate: "abc" }],
      ["/worker", "NO_ARGUMENTS_ERROR", { ...whole, personalSettings: undefined }],
      ["/worker", "NO_ARGUMENTS_ERROR", { ...whole, personalSettings: { accessType: "entity" } }],
      ["/worker", "NO_ARGUMENTS_ERROR", { ...whole, identifiers: {} }],
      ["/worker", "EMPLOYEE_ADD_ERROR_INVALID_DATA", { ...whole, fullName: null }],
      ["/identifier", "IDENTIFIER_GUEST_ADD_ERROR", { active: true }],
      ["/identifier", "IDENTIFIER_GUEST_ADD_ERROR", { number: "no card" }],
      ["/guest", "INVALID_ARGUMENTS_ERROR", { argument: "add" }],
      ["/guest", "NO_ARGUMENTS_ERROR", { argument: "add-guest", fullName: "Carl" }],
    ] as const)
      expect([body, await ask("POST", path, body)]).toMatchObject([body, { status: 500, messageCode: key }]);
    expect(await models.Employee.table.count()).toBe(0);
    expect(await models.Identifier.table.count()).toBe(0);

    for (const [method, path, key] of [
      ["GET", "/worker/abc", "NO_ARGUMENTS_ERROR"],
      ["GET", "/worker/777", "EMPLOYEE_GET_ERROR_NOT_FOUND"],
      ["PUT", "/worker/abc", "EMPLOYEE_UPDATE_ERROR_EMPTY_DATA"],
      ["PUT", "/worker/0", "EMPLOYEE_UPDATE_ERROR_NOT_FOUND"],
      ["DELETE", "/worker/777", "EMPLOYEE_DELETE_ERROR"],
      ["DELETE", "/employee/avatar/delete/777", "EMPLOYEE_UPDATE_ERROR_NOT_FOUND"],
      ["PUT", "/employee/restore/1", "NO_ARGUMENTS_ERROR"],
    ] as const) {
      const body = path === "/worker/0" ? whole : undefined;
      expect([path, await ask(method, path, body)]).toMatchObject([path, { messageCode: key }]);
    }
  });

  test("whoever can't get the rules isn't added, or keeps the old ones and the cards", async () => {
    const unknownZone = { id: 777, workZone: "no", access: "ever" };
    const broken = { accessType: "entity", objectsSettings: [unknownZone] };
    const refused = { ...anna, personalSettings: broken };
    expect(await ask("POST", "/worker", refused)).toMatchObject({ messageCode: "EMPLOYEE_ADD_ERROR" });
    expect(await models.Employee.table.count()).toBe(0);

    const card = await addCard("1");
    const id = await addPerson({ identifiers: { exist: [{ id: card }] } });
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
    await ask("DELETE", `/identifier/${lost}`);
    heard.take();

    const department = { accessType: "department" };
    const change = { personalRate: "", personalSettings: department, selectedDepartments: [office] };
    expect(await ask("PUT", `/worker/${id}`, change)).toMatchObject({ messageCode: "EMPLOYEE_UPDATE_OK" });
    expect(heard.take()).toEqual(["PARAMETER_UPDATE OK"]);
    expect(heard.results.at(-1)).toMatchObject({ data: { employeeId: id } });
    const kept = { fullName: "Anna Berg", comment: "Tall", personalRate: 0, isGuest: false };
    expect(await ask("GET", `/worker/${id}`)).toMatchObject({
      data: { ...kept, parameters: [], identifiers: [{ id: own }], selectedDepartments: [{}] },
    });

    const cards = { identifiers: { exist: [{ id: theirs }, { id: lost }] }, selectedDepartments: [] };
    await ask("PUT", `/worker/${id}`, { ...change, ...cards });
    expect(await ask("GET", `/worker/${id}`)).toMatchObject({
      data: { identifiers: [{ id: theirs }], selectedDepartments: [] },
    });
    expect(await cardOf(own)).toMatchObject({ employeeId: null, active: 1 });
    expect(await cardOf(lost)).toMatchObject({ employeeId: null, active: 2 });
    expect(await ask("GET", `/worker/${other}`)).toMatchObject({ data: { identifiers: [] } });
  });

  test("of the photos only the one in use stays, and no request names a file", async () => {
    const id = await addPerson({ avatar: photo });
    const before = photos();
    const change = { ...anna, avatar: photo, personalSettings: everywhere };
    await ask("PUT", `/worker/${id}`, change);
    const [current, ...others] = photos().filter((name) => !before.includes(name));
    expect([photos().length, others]).toEqual([before.length, []]);
    await ask("PUT", `/worker/${id}`, { ...change, fullName: null });
    expect(photos()).toContain(current);

    const account = { login: `guard ${dialect}`, password: "secret", role: "security", avatarUser: photo };
    await ask("POST", "/user", account);
    const [picture = ""] = readdirSync(join(dataDirectory, "uploads/user-avatar"));
    const imgDist = `./uploads/user-avatar/${picture}`;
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
    api.journal.length = 0;
    expect(await ask("DELETE", `/worker/${id}`)).toMatchObject({ messageCode: "EMPLOYEE_DELETE_OK" });
    expect(api.journal).toMatchObject([
      { messageKey: "IDENTIFIERS_REMOVE_TO_WORKER_OK", user: "core", module: "EMPLOYEES_CLASS" },
      { messageKey: "EMPLOYEE_DELETE_OK", user: "root", subModule: "DELETE_EMPLOYEE" },
    ]);
    expect(await cardOf(card)).toMatchObject({ employeeId: null, active: 0 });
    const edit = { ...anna, personalSettings: everywhere };
    expect(await ask("PUT", `/worker/${id}`, edit)).toMatchObject({
      messageCode: "EMPLOYEE_UPDATE_ERROR_THIS_EMPLOYEE_DELETE",
    });
    const owner = { employeeId: id, active: true };
    expect(await ask("PUT", `/identifier/${card}`, owner)).toMatchObject({
      messageCode: "IDENTIFIER_UPDATE_ERROR_THIS_EMPLOYEE_DELETE",
    });
    expect(await ask("PUT", `/employee/restore/${id}`, { comment: "Back" })).toMatchObject({
      messageCode: "EMPLOYEE_RESTORE_OK",
    });
    expect(await ask("GET", `/worker/${id}`)).toMatchObject({ data: { state: 1, identifiers: [] } });
  });
});
