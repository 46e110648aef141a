import { setTimeout as delay } from "node:timers/promises";
import { type Controller, mixedControllers, type Site, startSite } from "../simulator/index.ts";
import { CARDS_BASE_ADDRESS, cardLayoutOf } from "../src/core/cardLayout.ts";
import { RowState } from "../src/models/database/removal.ts";
import type { Models } from "../src/models/registry.ts";
import { unwrap } from "../src/utils/response.ts";
import { newDepartment } from "../test/support/places.ts";
import { type Browser, TestServer } from "../test/support/server.ts";
import type { Figure } from "./figure.ts";
import { withDatabase } from "./support/databases.ts";
import { storeControllers, storeConverter } from "./support/doors.ts";
import { fill } from "./support/fill.ts";

const [BUSES, DOORS_A_BUS, ANSWER_MS] = [8, 25, 20];
const FIRST_SERIAL = 10;

/** Everybody has a card with the same id, and belongs to one of these departments. */
const PEOPLE = 3000;
const DEPARTMENTS = 10;
/** Who is in the last two may enter one of the two zones, and everybody else both. */
const [NORTH, SOUTH] = [DEPARTMENTS - 1, DEPARTMENTS];

/** Nobody needs to know by how much a figure is above its limit. */
const PATIENCE_MS = 120_000;

interface Office {
  models: Models;
  doors: Controller[];
  browser: Browser;
}

/** How soon a lost card is out of all doors and a new one in, on lines as slow as real ones, whatever else is changed. */
export default async function measure(): Promise<Figure[]> {
  const sites = await Promise.all(
    Array.from({ length: BUSES }, (_, bus) =>
      startSite({ serial: FIRST_SERIAL + bus, controllers: controllersOf(bus) }),
    ),
  );
  try {
    return await withDatabase(async (models) => {
      await fillOffice(models, sites);
      const server = await TestServer.start({ engine: models.connection.engine });
      try {
        const doors = sites.flatMap(({ controllers }) => controllers);
        return await work({ models, doors, browser: await server.asRoot() });
      } finally {
        await server.remove();
      }
    });
  } finally {
    for (const site of sites) await site.stop();
  }
}

async function work(office: Office): Promise<Figure[]> {
  const { browser, models } = office;
  const figures: Figure[] = [];
  const note = (name: string, limit: number, ms: number) =>
    figures.push({ name, value: ms / 1000, limit, unit: "s" });
  const isGone = (id: number) => () => office.doors.some((door) => !isOpenedBy(door, id));
  const membersOf = (department: number, quantity: number) =>
    Array.from({ length: quantity }, (_, place) => department + DEPARTMENTS * place);
  // After its start the server is busy with the hours of the doors.
  await giveCard(office);
  await settle(office);

  await ask(browser, "PUT", "/department/1", newDepartment("Department 1"));
  note("a new card after a department was saved", 15, await giveCard(office));
  await settle(office);

  const moved = membersOf(NORTH, 50);
  await ask(browser, "PUT", `/department/${SOUTH}`, { name: `Department ${SOUTH}`, forAssigneeEmp: moved });
  note("a lost card while 50 people move", 30, await loseCard(office, 1));
  await settle(office);

  const [reason] = await models.ReasonsLockMode.table.insertAll([{ fullTitel: "Leave", abbreviation: "L" }]);
  const absent = membersOf(2, 75);
  const leave = { reasonId: reason?.id, status: true, isIncludeReport: false };
  const now = Date.now();
  for (const id of absent)
    await ask(browser, "POST", `/reason-lock-employee/${id}`, { ...leave, dateFrom: now, dateTo: 2 * now });
  await until(isGone(absent[0] ?? 0));
  note("a lost card while a leave of 75 begins", 10, await loseCard(office, 11));
  await settle(office);

  const ending = membersOf(3, 200);
  await models.Identifier.table.update({ validTo: Date.now() }, { id: ending });
  await until(isGone(ending[0] ?? 0));
  note("a lost card while 200 cards end", 10, await loseCard(office, 21));
  await models.Identifier.table.update({ validTo: null }, { id: ending });
  await settle(office);

  const imported = importPeople(browser, 200);
  await until(async () => (await models.Employee.table.count()) > PEOPLE);
  note("a lost card while 200 people are imported", 30, await loseCard(office, 31));
  await imported;
  note("a new card after that", 30, await giveCard(office));
  return figures;
}

async function loseCard({ browser, doors }: Office, id: number): Promise<number> {
  const begin = performance.now();
  await ask(browser, "PUT", `/identifier/${id}/active`, { active: "DISABLED" });
  await until(() => !doors.some((door) => isOpenedBy(door, id)));
  return performance.now() - begin;
}

let given = 0;

async function giveCard({ browser, doors }: Office): Promise<number> {
  const begin = performance.now();
  const id = 2 * PEOPLE + ++given;
  await ask(browser, "POST", "/identifier", { number: numberOf(id), active: true, employeeId: 1 });
  await until(() => doors.every((door) => isOpenedBy(door, id)));
  return performance.now() - begin;
}

async function importPeople(browser: Browser, quantity: number): Promise<void> {
  const people = Array.from({ length: quantity }, (_, index) => ({
    fullName: `Newcomer ${index}`,
    shortName: "",
    accessTypeSource: "department",
    isGuest: false,
    state: 1,
    department: { name: "Department 4" },
    identifiers: [{ number: numberOf(PEOPLE + 1 + index), active: 1 }],
  }));
  const form = new FormData();
  form.append("0", new Blob([JSON.stringify(people)]), "people.json");
  await ask(browser, "POST", "/import/workers/json", form);
}

async function ask(browser: Browser, method: string, path: string, body: object): Promise<void> {
  const reply = await browser.send(method, path, body);
  if (reply.status !== 200) throw new Error(`${method} ${path}: ${JSON.stringify(reply.body)}`);
}

/** Waits until the doors have nothing left to do. */
async function settle({ models }: Office): Promise<void> {
  const { ControllerAction, ControllerMemory, EmployeesLockMode, WaitingAccessChange } = models;
  const isDone = async () => {
    const now = Date.now();
    const locked = unwrap(await EmployeesLockMode.findLocked(now));
    const ended = unwrap(await ControllerMemory.findEnded(locked, now));
    const waiting = [ControllerAction, WaitingAccessChange].map(({ table }) => table.count());
    return [ended.length, ...(await Promise.all(waiting))].every((count) => count === 0);
  };
  while (!(await isDone())) await delay(500);
}

async function until(isSo: () => boolean | Promise<boolean>): Promise<void> {
  const end = performance.now() + PATIENCE_MS;
  while (!(await isSo()) && performance.now() < end) await delay(50);
}

/* The site, as it is on an ordinary day. */

function controllersOf(bus: number) {
  return mixedControllers(DOORS_A_BUS, FIRST_SERIAL + bus).map((one) => ({
    ...one,
    type: 0x25,
    cells: 4096,
    twoBanks: false,
  }));
}

function numberOf(card: number): string {
  return (0xa00000 + card).toString(16).toUpperCase().padStart(12, "0");
}

const cells = cardLayoutOf({});

function cellOf(card: number): Uint8Array {
  return cells.write({ code: Buffer.from(numberOf(card), "hex"), access: 0xff });
}

function isOpenedBy(door: Controller, card: number): boolean {
  const cell = cellOf(card);
  const memory = door.memory(0xa0, 0);
  const place = memory.indexOf(cell.subarray(0, -1), CARDS_BASE_ADDRESS);
  return place !== -1 && memory[place + cell.length - 1] !== 0;
}

async function fillOffice(models: Models, sites: readonly Site[]): Promise<void> {
  const zones = await models.Entity.table.insertAll(
    ["North", "South"].map((name) => ({ name, isPeriodInheritance: false, state: 1 })),
  );
  const wholeDay = { number: 1, days: 127, from: 0, to: 86_340_000, active: true };
  await models.Period.table.insertAll(zones.map(({ id }) => ({ ...wholeDay, entityId: id })));
  const isInOneZone = (department: number) => department >= NORTH;
  for (let id = 1; id <= DEPARTMENTS; id++) {
    const accessTypeSource = isInOneZone(id) ? "entity" : "allow";
    await models.Department.table.insert({ name: `Department ${id}`, accessTypeSource, parentId: 0 });
    await models.Parameter.table.insert({
      departmentId: id,
      entityId: isInOneZone(id) ? id - NORTH + 1 : null,
      accessTypeSource: "ever",
    });
  }
  const person = {
    fullName: "'Person ' || n",
    accessTypeSource: "'department'",
    inGroup: 0,
    isGuest: 0,
    state: 1,
  };
  await fill(models.Employee, PEOPLE, person);
  const departmentsId = `1 + (n - 1) % ${DEPARTMENTS}`;
  await fill(models.DepartmentsHasEmployee, PEOPLE, { employeeId: "n", departmentsId });
  const number = `printf('%012X', ${0xa00000} + n)`;
  await fill(models.Identifier, PEOPLE, { number, active: RowState.ON, isGuest: 0, employeeId: "n" });

  for (const site of sites) {
    const converterId = await storeConverter(models, site.port);
    for (const [index, one] of site.controllers.entries()) {
      const zone = index % 2;
      const [row] = await storeControllers(models, [one], { converterId, entityId: zones[zone]?.id });
      const isShutOut = `"id" % ${DEPARTMENTS} = ${(zone === 0 ? SOUTH : NORTH) % DEPARTMENTS}`;
      await models.connection.sequelize.query(
        `INSERT INTO "ControllerMemories"
           ("memoryFrom", "memoryTo", "updateTime", "configIdentifier", "identifierId", "controllerId")
         SELECT ("id" - 1) * 8, "id" * 8 - 1, ${Date.now()}, '{"accessTypeSource":"ever","activePeriodMask":null}', "id", ${row?.id}
         FROM "Identifiers" WHERE NOT ${isShutOut}`,
      );
      const memory = one.memory(0xa0, 0);
      for (let card = 1; card <= PEOPLE; card++)
        if (card % DEPARTMENTS !== (zone === 0 ? SOUTH : NORTH) % DEPARTMENTS)
          memory.set(cellOf(card), CARDS_BASE_ADDRESS + (card - 1) * 8);
    }
    site.fault("late", { times: Number.POSITIVE_INFINITY, ms: ANSWER_MS });
  }
  // Otherwise the first writes of the server would wait for that.
  await models.connection.gather();
}
