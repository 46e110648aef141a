/*
 * Measures how long changed cards take to reach the doors, and how much a full write of a large
 * controller slows down other work on its bus. Each group of measurements gets a fresh database,
 * site and manager, bundled in a Bus record, and runs on it in order, because they share the line
 * and the large door. Cards are queued through the manager, and progress is read by polling the
 * controllers' own state or the simulated memory. For comparison, one path goes round the manager
 * and writes the large door over a connection of its own.
 */
import { setTimeout as delay } from "node:timers/promises";
import { mixedControllers, type Site, startSite } from "../simulator/index.ts";
import {
  type Card,
  Controller,
  invokeSyncIdentifiers,
  syncIdentifiersThread,
} from "../src/core/controllerClass.ts";
import type { VantelDeviceMangager } from "../src/core/deviceManager.ts";
import { IdentifierClass } from "../src/core/identifierClass.ts";
import { HEADER_BYTE } from "../src/core/vantelProtocol.ts";
import { bringCardsToDoors } from "../src/core/workersManagment/changedCards.ts";
import type { Models } from "../src/models/registry.ts";
import { ok } from "../src/utils/response.ts";
import { TcpClient } from "../src/utils/tcpClient.ts";
import type { Figure } from "./figure.ts";
import { withDatabase } from "./support/databases.ts";
import { storeControllers, storeConverter, storeZone, withDoors } from "./support/doors.ts";
import { isEvacuated } from "./support/evacuated.ts";

/** The largest of the simulated controllers has so many cells. */
const LARGE = 8192;
/**
 * Has to stay within LARGE, or the cards don't fit into the one door that gets them all.
 */
const CARDS = 8000;
const FEW_CARDS = 500;
const PEOPLE = 1000;

/** A site whose doors all belong to one zone, which everybody may enter. */
interface Bus {
  models: Models;
  site: Site;
  manager: VantelDeviceMangager;
  doors: Controller[];
  /** The one that has room for all cards. */
  large: Controller;
  /**
   * Stored once per site. A push takes its cards from the front, so the 500 of a short write are
   * among the 8,000 of a full one.
   */
  cards: Card[];
  /**
   * The employee who gets the new cards in measureRight. They reach the doors only because this
   * person may enter the zone.
   */
  owner: number;
}

/** How soon a changed right is at the doors, and what a write of all cards costs those who wait. */
export default async function measure(): Promise<Figure[]> {
  return [
    ...(await onBus(4, async (bus) => [await measureRight(bus, 10_000), ...(await measureFullWrite(bus))])),
    ...(await onBus(8, async (bus) => [await measureNoise(bus)])),
    ...(await onBus(10, async (bus) => [await measureDepartment(bus)])),
    ...(await onBus(104, async (bus) => [await measureRight(bus, 45_000), await measureDoors(bus)])),
  ];
}

/** How soon a new card is at its door while another door is written in full. */
async function measureRight(bus: Bus, limit: number): Promise<Figure> {
  const { doors, models, site } = bus;
  push(bus, CARDS);
  // The clock must not start before the large door is really being written, or the new card would
  // have the line to itself.
  await until(() => bus.large.fullWrite !== undefined);
  const waits: number[] = [];
  for (let turn = 0; turn < 5; turn++) {
    // The large door is left out, as it is busy. The step of 23 gives doors 0, 2, 1, 0, 2 among
    // three others, and five different ones among 103.
    const door = doors.filter((one) => one !== bus.large)[(turn * 23) % (doors.length - 1)];
    // The cards of fill begin at 0xa00000 and those of the department at 0xd00000, so these
    // numbers are new.
    const number = numberOf(0xe00000 + turn);
    const row = { number, active: 1, employeeId: bus.owner };
    const { id: identifierId } = await models.Identifier.table.insert(row);
    // Storing the card is not timed: the wait runs from the event to the moment the simulated
    // controller holds the card.
    const begin = performance.now();
    await models.Identifier.events.tell("IDENTIFIER_UPDATE", ok("A new card", { identifierId }));
    const simulated = site.controller(Number(door?.props.serial));
    // Compared from the end, so that a number with fewer than the twelve stored digits matches as
    // well.
    await until(() => simulated.cards().some((card) => number.endsWith(card.number)));
    waits.push(performance.now() - begin);
  }
  // Leaves the line free for the next measurement on this bus.
  await until(() => bus.large.fullWrite === undefined);
  const name = `from a new right to one of ${doors.length} doors`;
  return { name, value: Math.max(...waits), limit, unit: "ms" };
}

/** Doors are written one after another. With a round of the bus between two of them a site takes the whole morning. */
async function measureDoors(bus: Bus): Promise<Figure> {
  const value = await writeDoors(bus, bus.doors.slice(0, 10));
  return { name: "all cards of 10 among 104 doors", value, limit: 60_000, unit: "ms" };
}

/** What it costs that one answer in a hundred gets lost. */
async function measureNoise(bus: Bus): Promise<Figure> {
  // Not timed. It puts the doors into the state in which both timed rounds find them, so that
  // these do the same work.
  await writeDoors(bus, bus.doors);
  const good = await writeDoors(bus, bus.doors);
  // The fault stays on for good, so this must be the last measurement on its bus.
  bus.site.fault("silent", { every: 100, times: Number.POSITIVE_INFINITY });
  // A ratio to the quiet line: 25 seconds against 10 give 2.5.
  const value = (await writeDoors(bus, bus.doors)) / good;
  return { name: "all cards of 8 doors on a noisy line", value, limit: 3, unit: "times a good one" };
}

async function writeDoors(bus: Bus, doors: Controller[]): Promise<number> {
  const begin = performance.now();
  push(bus, FEW_CARDS, doors);
  // The first look comes at once, without a pause. For doors written before, this relies on the
  // push having already replaced their earlier DONE.
  await until(() => doors.every(({ process }) => process.syncIdentifiers.status === "DONE"));
  return performance.now() - begin;
}

/**
 * First gets the cost of a card without other traffic, for few and for many cards. Then it pushes
 * the full list twice through the manager: once while doors are opened, once while an evacuation
 * begins.
 */
async function measureFullWrite(bus: Bus): Promise<Figure[]> {
  const few = await writeAlone(bus, FEW_CARDS);
  const many = await writeAlone(bus, CARDS);
  const others = bus.doors.filter((one) => one !== bus.large);
  const waits: number[] = [];
  const begin = performance.now();
  push(bus, CARDS);
  await until(() => bus.large.fullWrite !== undefined);
  // Ends with the full write, so each door is asked for while the large one is under way.
  for (let turn = 0; bus.large.fullWrite; turn++) {
    const asked = performance.now();
    const { id } = others[turn % others.length]?.props ?? {};
    // The site has a single stored converter, so the first in the list is the one that drives
    // these doors.
    const converter = [...bus.manager.converter.workList.values()][0];
    // Without a converter the status is undefined, and the next line throws instead of counting a
    // quick answer.
    const { status, message } = (await converter?.commands.openDoor(id ?? 0, "in")) ?? {};
    if (status !== "OK") throw new Error(`The door stayed closed: ${message}`);
    waits.push(performance.now() - asked);
    await delay(137);
  }
  const shared = performance.now() - begin;

  push(bus, CARDS);
  await until(() => bus.large.fullWrite !== undefined);
  // Lets the write get going, so that the fire breaks into the middle of it.
  await delay(500);
  const fire = performance.now();
  bus.manager.setMode("FIRE");
  await until(() => bus.site.controllers.every(isEvacuated));
  const evacuation = performance.now() - fire;
  bus.manager.setMode("NORMAL");
  const unit = "ms";
  // The first two figures are ratios: 2.4 ms a card among 8,000 against 2 ms among 500 give 1.2.
  // The limit for the evacuation grows with the doors and is 2,000 ms for four.
  return [
    {
      name: "a card among 8,000",
      value: many.aCard / few.aCard,
      limit: 1.5,
      unit: "times one of 500",
    },
    {
      name: "all cards beside other work",
      value: shared / many.whole,
      limit: 2.5,
      unit: "times with the line to itself",
    },
    { name: "the slowest door meanwhile", value: Math.max(...waits), limit: 1000, unit },
    { name: "evacuation meanwhile", value: evacuation, limit: 1000 + 250 * bus.doors.length, unit },
  ];
}

/** Writes the large door with the line to itself, and nobody else on it. */
async function writeAlone({ cards, large, site }: Bus, count: number) {
  const line = new TcpClient({ type: "TCP", address: "127.0.0.1", port: site.port });
  await line.connect();
  const bus = { header: HEADER_BYTE, line };
  // A second object for the same door, with state of its own, so that the manager's controller
  // keeps its process and its fullWrite.
  const controller = new Controller({ ...large.props, inSystem: true }, large.services, {
    info: large.info,
  });
  // Nothing polls this controller, so its status has to be set by hand.
  controller.status = "ONLINE";
  invokeSyncIdentifiers(controller, async () => ok("OK", cards.slice(0, count)));
  await syncIdentifiersThread(controller, bus);
  // The timed call waits until the listing is over, which keeps it out of whole. While fullWrite
  // is undefined the comparison is false, and the wait goes on.
  await until(() => controller.fullWrite?.isListing === false);
  const begin = performance.now();
  const { status, message } = await syncIdentifiersThread(controller, bus);
  const whole = performance.now() - begin;
  // The last entry holds the times of the latest write: 4,000 ms for 500 cards are 8 ms a card.
  const { startTime = 0, endTime = 0 } = controller.process.syncIdentifiers.map.at(-1) ?? {};
  controller.stop();
  await line.close();
  // Thrown only after the controller is stopped and the line closed, so that a failed write leaves
  // neither behind.
  if (status !== "OK") throw new Error(`The cards were not written: ${message}`);
  return { whole, aCard: (endTime - startTime) / count };
}

/** How long a department's rule takes that all its people follow. */
async function measureDepartment({ manager, models }: Bus): Promise<Figure> {
  const { Department, DepartmentsHasEmployee, Employee, Identifier, Parameter } = models;
  const { id } = await Department.table.insert({ name: "Works", accessTypeSource: "allow" });
  await Parameter.table.insert({ departmentId: id, accessTypeSource: "ever" });
  // These people have no rule of their own and point to their department, so its one parameter
  // decides for all 1,000.
  const person = { fullName: "Somebody", accessTypeSource: "department", isGuest: false, state: 1 };
  const people = await Employee.table.insertAll(Array.from({ length: PEOPLE }, () => person));
  await DepartmentsHasEmployee.table.insertAll(
    people.map((one) => ({ employeeId: one.id, departmentsId: id })),
  );
  await Identifier.table.insertAll(
    people.map((one, index) => ({ number: numberOf(0xd00000 + index), active: 1, employeeId: one.id })),
  );
  const begin = performance.now();
  // Called directly with the event, so that awaiting it covers the work. The time ends when the
  // call returns, not when the cards are at the doors.
  await bringCardsToDoors(models, manager.cards, [{ event: "PARAMETER_UPDATE", data: { departmentId: id } }]);
  const value = performance.now() - begin;
  return { name: "a rule for 1,000 people queued at 10 doors", value, limit: 10_000, unit: "ms" };
}

/**
 * Queues the first count cards for the given doors, or for the large one if none are named. It
 * doesn't wait for the writing: callers watch fullWrite or the status of the process.
 */
function push({ cards, large, manager }: Bus, count: number, doors = [large]): void {
  const list = ok("OK", cards.slice(0, count));
  const controllers = doors.map(({ props }) => props);
  manager.cards.invokePushIdentifiersToControllers(controllers, async () => list, {
    mode: "AUTO",
    user: "core",
  });
}

function onBus(count: number, work: (bus: Bus) => Promise<Figure[]>): Promise<Figure[]> {
  return withDatabase(async (models) => {
    const site = await startSite({ controllers: mixedControllers(count) });
    try {
      // Filled before the doors are opened, so that the manager finds the converter and its
      // controllers already stored.
      const { cards, owner } = await fill(models, site);
      return await withDoors(models, async (manager, doors) => {
        const large = doors.find(({ info }) => info.memorySizeBits === LARGE);
        if (!large) throw new Error("No controller has room for so many cards");
        return work({ models, site, manager, doors, large, cards, owner });
      });
    } finally {
      await site.stop();
    }
  });
}

/** One zone with a door for each controller, one person who may enter it, and cards of nobody. */
async function fill(models: Models, site: Site): Promise<Pick<Bus, "cards" | "owner">> {
  // The ids of the zone and the converter go into the rows of the controllers, so both come first.
  const { zone: entityId, owner } = await storeZone(models);
  const converterId = await storeConverter(models, site.port);
  await storeControllers(models, site.controllers, { converterId, entityId });
  const numbers = Array.from({ length: CARDS }, (_, index) => ({ number: numberOf(0xa00000 + index) }));
  const rows = await models.Identifier.table.insertAll(numbers.map((card) => ({ ...card, active: 1 })));
  return { cards: rows.map((row) => new IdentifierClass(row, { accessTypeSource: "ever" })), owner };
}

/**
 * Twelve upper-case hexadecimal digits: 0xa00000 becomes 000000A00000.
 */
function numberOf(code: number): string {
  return code.toString(16).toUpperCase().padStart(12, "0");
}

/**
 * Looks at once and then every 20 ms, which a measured time can be too long by. It has no time
 * limit of its own.
 */
async function until(isSo: () => boolean): Promise<void> {
  while (!isSo()) await delay(20);
}
