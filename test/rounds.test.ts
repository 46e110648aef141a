/*
 * Plays random rounds of operators' changes against a real server and simulated doors, then
 * compares what the doors hold with what the tables imply. A round sets faults, sends changes from
 * `changes`, perhaps kills the server, repairs everything and waits for both sides to agree.
 * Requests may fail on the way, since the expected state is worked out afresh from the tables and
 * not from what was sent. The site, the database and the sets of this module live on from round to
 * round, so each round starts from what the last one left.
 */
import { setTimeout as delay } from "node:timers/promises";
import { beforeAll, expect, vi } from "vitest";
import { FAULTS } from "../simulator/faults.ts";
import { type Site, startSite } from "../simulator/index.ts";
import { openModels } from "../src/models/database/open.ts";
import type { Models } from "../src/models/registry.ts";
import { emptyDatabase } from "./support/database.ts";
import { storeDevices } from "./support/devices.ts";
import { newDepartment, newPerson, newZone } from "./support/places.ts";
import { below, pick, testRounds } from "./support/rounds.ts";
import { type Browser, TestServer } from "./support/server.ts";

/* Whatever breaks while operators change who may pass, the doors end up with the cards of the tables. */

/** After that long on good lines a door may lack nothing and hold nothing too much. */
const LIMIT_MS = 30_000;

const HOUR = 3_600_000;
const [PEOPLE, CARDS, DEPARTMENTS] = [10, 40, 2];

let site: Site;
let server: TestServer;
let browser: Browser;
let models: Models;
/** The bus addresses of the doors, by their ids. */
let doors: Map<number, number>;
let zones: number[];

beforeAll(async () => {
  site = await startSite();
  const { engine, drop } = await emptyDatabase("sqlite");
  doors = new Map(Array.from(await storeDevices(engine, site), ([address, id]) => [id, address]));
  models = await openModels(engine);
  server = await TestServer.start({ engine });
  browser = await server.asRoot();
  // Each door starts in a zone of its own. The ids of the zones are read back from the table,
  // because `ask` gives no reply to take them from.
  for (const [id, address] of doors) await ask("POST", "/object", newZone(`Zone ${address}`, {}, [id]));
  zones = await models.Entity.table.ids();
  for (let id = 1; id <= DEPARTMENTS; id++)
    await ask("POST", "/department", newDepartment(`Department ${id}`));
  // The first card is a00001. Six digits are also what `cardsInTables` compares.
  for (let id = 1; id <= CARDS; id++)
    await ask("POST", "/identifier", { number: (0xa00000 + id).toString(16), active: true });
  for (let id = 1; id <= PEOPLE; id++) await ask("POST", "/worker", newPerson(`Person ${id}.`));
  await ask("POST", "/reason-lock", { fullTitel: "Leave", abbreviation: "L" });
  // Vitest runs the returned function after the tests. The server goes before the site and the
  // database that it uses, and complaints are looked at when nothing can add to them any more.
  return async () => {
    await server.remove();
    await site.stop();
    await models.connection.close();
    await drop();
    expect(site.complaints).toEqual([]);
  };
});

/** What the server refuses or doesn't answer any more is left to its tables. */
async function ask(method: string, path: string, body?: object): Promise<void> {
  // A kill in the middle of a request makes `send` reject. Swallowing that keeps
  // `Promise.all(sent)` in `round` from failing.
  await browser.send(method, path, body).catch(() => {});
}

/**
 * The draws are independent of each other, so the list may be empty or name the same id twice.
 */
const some = (quantity: number, limit: number) =>
  Array.from({ length: below(quantity + 1) }, () => 1 + below(limit));

/** What the departments were given last. */
const settingsOfDepartments = new Map<number, object>();

/** The doors that have yet to be asked to write the cards of the zones to which they have come. */
const moved = new Set<number>();
/**
 * The end of the chain of moves. Each new move is hung on it, so two moves can't both read the
 * doors of a zone and then overwrite each other's list.
 */
let lastMove = Promise.resolve();

const access = () => ({ workZone: "no", access: pick("ever", "ever", "never") });
/**
 * The mask isn't 0, which `cardsInTables` would take for no access. A mask of 5 has to show up in
 * the door as 05.
 */
const onSchedule = () => ({ workZone: "no", access: "schedule", activePeriod: 1 + below(127) });
/**
 * The function is picked first and then called, once for each zone, so zones differ within one
 * person. `zones` is read at the call, after `beforeAll` has filled it.
 */
const zoneByZone = () => ({
  accessType: "entity",
  objectsSettings: zones.map((id) => ({ id, ...pick<() => object>(access, onSchedule)() })),
});
const everywhere = () => ({ accessType: "allow", ...access() });

/**
 * An entry that is listed more than once is drawn more often: `giveCard` has 3 of the 24 places.
 * Restoring has more places than deleting, which keeps people and cards from running out over the
 * rounds.
 */
const changes = [
  () =>
    ask("PUT", `/identifier/${1 + below(CARDS)}/active`, { active: pick("ACTIVE", "ACTIVE", "DISABLED") }),
  giveCard,
  giveCard,
  giveCard,
  () => ask("DELETE", `/identifier/${1 + below(CARDS)}`),
  restoreCard,
  restoreCard,
  limitCard,
  limitCard,
  limitCards,
  () => changePerson(1 + below(PEOPLE)),
  () => changePerson(1 + below(PEOPLE)),
  () => ask("DELETE", `/worker/${1 + below(PEOPLE)}`),
  restorePerson,
  restorePerson,
  () => changeDepartment(1 + below(DEPARTMENTS)),
  () => saveDepartment(1 + below(DEPARTMENTS)),
  () => saveDepartment(1 + below(DEPARTMENTS)),
  moveSomeDoor,
  moveSomeDoor,
  () => lock(1 + below(PEOPLE)),
  unlock,
  unlock,
  () => ask("PUT", "/workersManagment/workers/sync"),
];

function restoreCard(): Promise<void> {
  return ask("PUT", `/identifier/restore/${1 + below(CARDS)}`, { comment: "Found" });
}

function giveCard(): Promise<void> {
  // The employee may be 0, which is also what `limit` sends for a card that nobody holds.
  return ask("PUT", `/identifier/${1 + below(CARDS)}`, { active: true, employeeId: below(PEOPLE + 1) });
}

/** To a time that has begun or not, and has ended or not. */
function limitCard(): Promise<void> {
  // Both times are drawn separately, so a card may end before it begins. `cardsInTables` then
  // counts it as not valid.
  const time = () => Date.now() + pick(-HOUR, HOUR);
  return limit(1 + below(CARDS), { validFrom: time(), validTo: time() });
}

/** Most of them, to the same moment: soon, most of the time. */
async function limitCards(): Promise<void> {
  // An end within five seconds falls into the round itself or into the wait after it, so cards
  // also have to leave the doors without any request at that moment.
  const validTo = Date.now() + pick(below(5000), below(5000), HOUR);
  const ids = Array.from({ length: CARDS }, (_, index) => 1 + index).filter(() => below(4) > 0);
  await Promise.all(ids.map((id) => limit(id, { validFrom: Date.now() - HOUR, validTo })));
}

async function limit(id: number, times: { validFrom: number; validTo: number }): Promise<void> {
  // The holder is sent along as the table has it, so that the request is about the times and
  // doesn't hand the card to somebody else.
  const employeeId = (await models.Identifier.table.findById(id))?.employeeId ?? 0;
  return ask("PUT", `/identifier/${id}`, { active: true, employeeId, ...times });
}

function restorePerson(): Promise<void> {
  return ask("PUT", `/employee/restore/${1 + below(PEOPLE)}`, { comment: "Back" });
}

function changePerson(id: number): Promise<void> {
  // With "department" the rights come from the department and not from the person. In one of the
  // two picks the cards aren't mentioned at all, in the other the list may be empty.
  const settings = {
    personalSettings: pick<() => object>(everywhere, zoneByZone, () => ({ accessType: "department" }))(),
    selectedDepartments: some(1, DEPARTMENTS),
    ...pick({}, { identifiers: { exist: some(4, CARDS).map((card) => ({ id: card })) } }),
  };
  return ask("PUT", `/worker/${id}`, newPerson(`Person ${id}.`, settings));
}

function changeDepartment(id: number): Promise<void> {
  const members = { forAssigneeEmp: some(3, PEOPLE), forUnassignee: some(2, PEOPLE) };
  // Remembered before the request goes out, as `saveDepartment` takes the settings from the map,
  // now and at each later save of this department.
  settingsOfDepartments.set(id, { personalSettings: pick<() => object>(everywhere, zoneByZone)() });
  return saveDepartment(id, members);
}

/** Without members it changes nothing. */
function saveDepartment(id: number, members = {}): Promise<void> {
  // Before the first change the map has no entry, and spreading undefined adds nothing.
  const info = { ...members, ...settingsOfDepartments.get(id) };
  return ask("PUT", `/department/${id}`, newDepartment(`Department ${id}`, info));
}

/** One after another, as an operator does it. */
function moveSomeDoor(): Promise<void> {
  // Door and zone are drawn now, but the move waits for its turn.
  const [id, zone, isFreed] = [pick(...doors.keys()), pick(...zones), pick(true, false)];
  lastMove = lastMove.then(() => moveDoor(id, zone, isFreed));
  return lastMove;
}

/** To another zone, which keeps those that it has. On the way it can belong to none for a while. */
async function moveDoor(id: number, zone: number, isFreed: boolean): Promise<void> {
  // Noted before the first request, so that a door whose move is cut off halfway is still written
  // by a later `writeMoved`.
  moved.add(id);
  if (isFreed) await ask("DELETE", `/object/controller/${id}`);
  const updatedAt = (await models.Entity.table.findById(zone))?.updatedAt;
  const present = await models.Controller.table.ids({ where: { entityId: zone } });
  // The request names all doors of the zone, so those present are repeated. The set drops a
  // double: doors 1 and 2 with door 2 moving in stay 1 and 2.
  const controllers = [...new Set([...present, id])];
  await ask("PUT", `/object/${zone}`, { ...newZone(`Zone ${zone}`, {}, controllers), updatedAt });
  await writeMoved();
}

async function writeMoved(): Promise<void> {
  if (moved.size === 0) return;
  const path = "/workersManagment/workers/sync";
  const reply = await browser.send("PUT", path, { controller_id: [...moved] }).catch(() => undefined);
  // Without a 200 the ids stay for the next call. Moves run one by one, and `round` calls this
  // after all of them, so no id can join while the reply is awaited and be cleared unsent.
  if (reply?.status === 200) moved.clear();
}

function lock(id: number): Promise<void> {
  // The hour on either side keeps the period in force for the whole round, which lets
  // `cardsInTables` ignore its dates.
  const now = Date.now();
  const period = {
    reasonId: 1,
    status: true,
    isIncludeReport: false,
    dateFrom: now - HOUR,
    dateTo: now + HOUR,
  };
  return ask("POST", `/reason-lock-employee/${id}`, period);
}

async function unlock(): Promise<void> {
  const periods = await models.EmployeesLockMode.table.find({ where: { deleteStatus: 1 } });
  if (periods.length > 0)
    await ask("DELETE", `/reason-lock-employee/${pick(...periods).id}`, { deleteDescription: "Back" });
}

/** The cards that open each door, with their access bytes. */
function cardsInDoors(): Record<number, string[]> {
  const opening = (address: number) => {
    const cards = site.controller(address).cards();
    // A card with access 00 opens nothing and counts as absent. Sorting makes the order within the
    // door irrelevant.
    return cards.flatMap(({ access, number }) => (access === "00" ? [] : `${number} ${access}`)).sort();
  };
  return Object.fromEntries([...doors.values()].map((address) => [address, opening(address)]));
}

/** The same as the tables have it. A door outside all zones keeps what it has. */
async function cardsInTables(): Promise<Record<number, string[]>> {
  const { Department, DepartmentsHasEmployee, Employee, EmployeesLockMode, Identifier, Parameter } = models;
  const [controllers, cards, people, departments, links, rules, locks] = await Promise.all([
    models.Controller.table.find(),
    Identifier.table.find({ where: { active: 1 } }),
    Employee.table.find(),
    Department.table.find(),
    DepartmentsHasEmployee.table.find(),
    Parameter.table.find(),
    EmployeesLockMode.table.find({ where: { deleteStatus: 1 } }),
  ]);
  const accessBy = (
    zone: number,
    owner: "employeeId" | "departmentId",
    id: number,
    source?: string | null,
  ) => {
    // A person or department set by zone has a rule for each zone; otherwise the one rule without
    // a zone applies everywhere.
    const place = source === "entity" ? zone : null;
    const rule = rules.find((one) => one[owner] === id && one.entityId === place);
    if (rule?.accessTypeSource === "schedule") return rule.activePeriodMask ?? 0;
    return rule?.accessTypeSource === "ever" ? 0xff : 0;
  };
  // Returns the access byte, 0 for none. A card without a holder, a person whose state isn't 1 and
  // a person under lock all end at 0, before any rule is read.
  const accessOf = (zone: number, id: number | null): number => {
    const person = people.find((one) => one.id === id && one.state === 1);
    if (!person || locks.some(({ employeeId }) => employeeId === id)) return 0;
    if (person.accessTypeSource !== "department")
      return accessBy(zone, "employeeId", person.id, person.accessTypeSource);
    const department = departments.find((one) =>
      links.some((link) => link.employeeId === id && link.departmentsId === one.id),
    );
    return department ? accessBy(zone, "departmentId", department.id, department.accessTypeSource) : 0;
  };
  const now = Date.now();
  // An empty or zero end means no end: now + 1 stands in for it and passes. The time is taken anew
  // at each try of `settled`, so a card that runs out during the wait drops out of the
  // expectation.
  const valid = cards.filter(
    ({ validFrom, validTo }) => (validFrom ?? 0) < now && (validTo || now + 1) > now,
  );
  const opening = (zone: number) =>
    valid.flatMap(({ employeeId, number }) => {
      const access = accessOf(zone, employeeId);
      // Written as `cardsInDoors` writes it: card a00001 with mask 5 gives "a00001 05", and full
      // access gives "FF".
      return access === 0 ? [] : `${number.slice(-6)} ${access.toString(16).toUpperCase().padStart(2, "0")}`;
    });
  // Doors without a zone get no key, and `toMatchObject` in `round` then ignores what they hold.
  return Object.fromEntries(
    controllers.flatMap(({ id, entityId }) =>
      entityId === null ? [] : [[doors.get(id), opening(entityId).sort()]],
    ),
  );
}

async function round(): Promise<void> {
  for (const kind of FAULTS) site.fault(kind, { times: below(20), every: 5 + below(60), ms: below(1000) });
  const absent = pick(...doors.values());
  if (pick(true, false)) site.controller(absent).offline();
  if (below(4) === 0) await site.offline();
  // Either false or a promise that runs beside the changes, so the kill can hit any of them.
  const dies = pick(true, false) && delay(below(1500)).then(() => server.stop("SIGKILL"));
  const sent: Promise<void>[] = [];
  for (let quantity = 3 + below(10); quantity > 0; quantity--) {
    const change = pick(...changes)();
    sent.push(change);
    // Waiting for the reply keeps changes in order; a short delay instead lets the next one
    // overtake it.
    await (pick(true, false) ? change : delay(below(200)));
  }
  // The server must be down before it is started again below.
  await dies;

  site.endFaults();
  site.controller(absent).online();
  await site.online();
  if (dies) {
    await server.start();
    browser = await server.asRoot();
  }
  // No request may still be on its way when the last moved doors are written and the comparison
  // begins.
  await Promise.all(sent);
  await writeMoved();
  // A line that was away for more than a few seconds is tried every half minute.
  const converters = () => browser.get("/converters?draw=1&start=0&length=1");
  // The 40 seconds leave room for one such try. The limit for the doors starts after it, when the
  // line is known to be up.
  await expect
    .poll(converters, { timeout: 40_000 })
    .toMatchObject({ body: { data: { data: [{ status: "CONNECTED" }] } } });
  const settled = async () => {
    // The queues must be empty first, since doors that agree by chance could still be changed by
    // work that is left. The name on both sides tells which table isn't empty.
    for (const { table } of [models.WaitingAccessChange, models.ControllerAction, models.RequestedCardWrite])
      expect([table.name, await table.count()]).toEqual([table.name, 0]);
    expect(cardsInDoors()).toMatchObject(await cardsInTables());
  };
  await vi.waitFor(settled, { timeout: LIMIT_MS, interval: 200 });
}

testRounds(
  "after rounds of changes with broken lines and kills the doors hold the cards of the tables",
  3,
  round,
);
