/*
 * Times how soon a card starts or stops opening the simulated doors while the office causes other
 * work. Changes mostly go through the server as a browser would send them, and the outcome is read
 * from the doors themselves, not from the tables. All steps share one database and run in a fixed
 * order, with pauses in which the backlog of one step is worked off before the next. Each loss
 * takes another card, because a disabled one is not enabled again.
 */
import { setTimeout as delay } from "node:timers/promises";
import type { Controller } from "../simulator/index.ts";
import { RowState } from "../src/models/database/removal.ts";
import type { Models } from "../src/models/registry.ts";
import { unwrap } from "../src/utils/response.ts";
import { newDepartment } from "../test/support/places.ts";
import { type Browser, TestServer } from "../test/support/server.ts";
import type { Figure } from "./figure.ts";
import { withDatabase } from "./support/databases.ts";
import { DEPARTMENTS, fillOffice, isOpenedBy, numberOf, PEOPLE, startOffice } from "./support/office.ts";

/** Nobody needs to know by how much a figure is above its limit. */
const PATIENCE_MS = 120_000;

interface Office {
  models: Models;
  doors: Controller[];
  browser: Browser;
}

/** How soon a lost card is out of all doors and a new one in, on lines as slow as real ones, whatever the office does. */
export default async function measure(): Promise<Figure[]> {
  const sites = await startOffice();
  try {
    return await withDatabase(async (models) => {
      await fillOffice(models, sites);
      // The server starts on tables that are already filled. It is removed before the database is
      // given up, and the sites stop last, so the doors stay reachable as long as the server runs.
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
  const { browser, doors, models } = office;
  const { Employee, EmployeesLockMode, Identifier, ReasonsLockMode } = models;
  const figures: Figure[] = [];
  // Takes milliseconds and stores seconds, the unit of the limits: 8,400 ms becomes 8.4.
  const note = (name: string, limit: number, ms: number) =>
    figures.push({ name, value: ms / 1000, limit, unit: "s" });
  // True as soon as one door refuses the card. That shows that the doors have begun to change, not
  // that they are done, so the loss timed next competes with the rest of the work.
  const hasLeft = (card: number) => () => doors.some((door) => !isOpenedBy(door, card));
  // After its start the server is busy comparing what the doors hold with its tables.
  await giveCard(office);
  await settle(office);

  await ask(browser, "PUT", "/department/1", newDepartment("Department 1"));
  note("a new card after a department was saved", 15, await giveCard(office));

  const { id: reasonId } = await ReasonsLockMode.table.insert({ fullTitel: "Leave", abbreviation: "L" });
  const [dateFrom, dateTo] = [Date.now(), Date.now() + 3_600_000];
  const absent = membersOf(2, 75);
  for (const id of absent) {
    const leave = { reasonId, dateFrom, dateTo, status: true, isIncludeReport: false };
    await ask(browser, "POST", `/reason-lock-employee/${id}`, leave);
  }
  await until(hasLeft(absent[0] ?? 0));
  note("a lost card while a leave of 75 people begins", 10, await loseCard(office, 11));
  // Nobody waits for the others.
  await EmployeesLockMode.table.delete();
  await settle(office);

  const ending = membersOf(3, 200);
  // Ending the cards now makes them due at once. Taking the end away again below makes them valid
  // for the later steps, and settling waits for the work that this causes.
  await Identifier.table.update({ validTo: Date.now() }, { id: ending });
  await until(hasLeft(ending[0] ?? 0));
  note("a lost card while 200 cards end", 10, await loseCard(office, 21));
  await Identifier.table.update({ validTo: null }, { id: ending });
  await settle(office);

  const moved = { name: `Department ${DEPARTMENTS}`, forAssigneeEmp: membersOf(DEPARTMENTS - 1, 50) };
  await ask(browser, "PUT", `/department/${DEPARTMENTS}`, moved);
  note("a lost card while 50 people move", 30, await loseCard(office, 31));
  await settle(office);

  // Not awaited here, so that the import goes on while the loss is timed. More than PEOPLE
  // employees in the table is the sign that newcomers are being stored. Awaiting it afterwards
  // brings up a failed import and keeps it out of the last figure.
  const imported = importPeople(browser, 200);
  await until(async () => (await Employee.table.count()) > PEOPLE);
  note("a lost card while 200 people are imported", 30, await loseCard(office, 41));
  await imported;
  note("a new card after that", 30, await giveCard(office));
  return figures;
}

/** Everybody has a card with the same id. */
function membersOf(department: number, quantity: number): number[] {
  // Departments take turns along the ids. With 30 departments, membersOf(2, 3) would be 2, 32 and
  // 62. The results serve as ids of people and of cards alike.
  return Array.from({ length: quantity }, (_, place) => department + DEPARTMENTS * place);
}

/**
 * The time includes the request itself and ends when no door opens for the card any more. If that
 * never happens, the wait gives up and the figure is about 120 s, far above its limit.
 */
async function loseCard({ browser, doors }: Office, card: number): Promise<number> {
  const begin = performance.now();
  await ask(browser, "PUT", `/identifier/${card}/active`, { active: "DISABLED" });
  await until(() => !doors.some((door) => isOpenedBy(door, card)));
  return performance.now() - begin;
}

let given = 0;

async function giveCard({ browser, doors }: Office): Promise<number> {
  const begin = performance.now();
  // Every call needs a number that no card has yet. The 200 imported cards are numbered from
  // PEOPLE + 1, so starting above twice PEOPLE keeps the two ranges apart as long as PEOPLE is at
  // least 200.
  const card = 2 * PEOPLE + ++given;
  await ask(browser, "POST", "/identifier", { number: numberOf(card), active: true, employeeId: 1 });
  await until(() => doors.every((door) => isOpenedBy(door, card)));
  return performance.now() - begin;
}

async function importPeople(browser: Browser, quantity: number): Promise<void> {
  const people = Array.from({ length: quantity }, (_, index) => ({
    fullName: `Newcomer ${index}`,
    shortName: "",
    accessTypeSource: "department",
    isGuest: false,
    state: RowState.ON,
    department: { name: "Department 4" },
    identifiers: [{ number: numberOf(PEOPLE + 1 + index), active: RowState.ON }],
  }));
  const form = new FormData();
  form.append("0", new Blob([JSON.stringify(people)]), "people.json");
  await ask(browser, "POST", "/import/workers/json", form);
}

async function ask(browser: Browser, method: string, path: string, body: object): Promise<void> {
  const reply = await browser.send(method, path, body);
  // A refused change must end the benchmark. Otherwise it would wait for doors that were never
  // told anything.
  if (reply.status !== 200) throw new Error(`${method} ${path}: ${JSON.stringify(reply.body)}`);
}

/** Waits until the doors have nothing left to do. */
async function settle({ models }: Office): Promise<void> {
  const { ControllerAction, ControllerMemory, EmployeesLockMode, WaitingAccessChange } = models;
  // Adds up the memory records whose right has ended, the access changes that wait and the actions
  // for controllers. One moment serves both the leaves and the ends, so that they are judged by
  // the same time. The loop below has no deadline.
  const countTasks = async () => {
    const now = Date.now();
    const ended = await ControllerMemory.findEnded(unwrap(await EmployeesLockMode.findLocked(now)), now);
    const waiting = (await WaitingAccessChange.table.count()) + (await ControllerAction.table.count());
    return unwrap(ended).length + waiting;
  };
  while ((await countTasks()) > 0) await delay(500);
}

/**
 * Looks every 50 ms, which is also how exact the figures are. It returns without an error when the
 * time is up, so callers can't tell success from giving up except by the time that passed.
 */
async function until(isSo: () => boolean | Promise<boolean>): Promise<void> {
  const end = performance.now() + PATIENCE_MS;
  while (!(await isSo()) && performance.now() < end) await delay(50);
}
