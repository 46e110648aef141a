/*
 * Measures how quickly doors, evacuation, badge records and card loads respond on simulated buses,
 * and how long many buses hold the event loop. The measurements run one after another on a single
 * database, so they don't compete with each other, and each takes bus numbers of its own. One path
 * leads to a driven bus: rows for a converter and its controllers are stored first, then a
 * converter is started from the stored id and polls the simulated site over TCP. The results are
 * judged at the site or in the database, by polling, and go back as figures with a limit.
 */
import { setTimeout as delay } from "node:timers/promises";
import { mixedControllers, startSite } from "../simulator/index.ts";
import { ControllerManager } from "../src/core/controllerClass.ts";
import type { ConvertorClass } from "../src/core/converterClass.ts";
import { VantelDeviceMangager } from "../src/core/deviceManager.ts";
import type { Models } from "../src/models/registry.ts";
import { driveConverter, driverServices, tcpPlace } from "../test/support/devices.ts";
import { type Figure, median } from "./figure.ts";
import { withBuses } from "./support/buses.ts";
import { withDatabase } from "./support/databases.ts";
import { storeControllers, storeConverter } from "./support/doors.ts";
import { isEvacuated } from "./support/evacuated.ts";
import { holdOf } from "./support/timing.ts";

/** How fast a door answers on a small and on a full bus, and what driving many of them costs the server. */
export default function measure(): Promise<Figure[]> {
  return withDatabase(async (models) => {
    // The search for devices goes on all the time, and must cost the doors nothing.
    const manager = new VantelDeviceMangager(driverServices(models));
    await manager.init();
    try {
      return [
        ...(await measureDoors(models, 1, 4)),
        ...(await measureDoors(models, 2, 104)),
        ...(await measureBadges(models)),
        ...(await measureLoad(models)),
        await measureEventLoop(models),
      ];
    } finally {
      // In the finally block, so that the search doesn't outlive the database when a measurement
      // throws.
      await manager.stop();
    }
  });
}

/**
 * Opens doors one at a time, then switches the whole bus to FIRE and back. The two evacuation
 * times end when a poll of the simulated controllers sees the change, so each can be some 10 ms
 * too long.
 */
async function measureDoors(models: Models, bus: number, count: number): Promise<Figure[]> {
  const site = await startSite({ controllers: mixedControllers(count, bus) });
  const converter = await drive(models, site.port, bus, count);
  const { listMap } = converter.controllersManager;
  // The size has to be compared too, because every() is true for a list that is still empty.
  const isFound = () => listMap.size === count && [...listMap.values()].every(({ props }) => props.idOnBus);
  while (!isFound()) await delay(100);

  const waits: number[] = [];
  for (let turn = 0; turn < 20; turn++) {
    const asked = performance.now();
    // The step of 7 shares no factor with 4 or 104, so the turns spread over the doors: 0, 3, 2, 1
    // on the small bus, and twenty different doors on the large one. A count divisible by 7 would
    // ask the same few again and again.
    const id = [...listMap.keys()][(turn * 7) % count] ?? 0;
    const { status, message } = await converter.commands.openDoor(id, "in");
    if (status !== "OK") throw new Error(`The door stayed closed: ${message}`);
    waits.push(performance.now() - asked);
    // The pause comes after the wait is noted, so it isn't part of any figure.
    await delay(137);
  }

  const begin = performance.now();
  converter.setInternalMode("FIRE");
  while (!site.controllers.every(isEvacuated)) await delay(10);
  const evacuation = performance.now() - begin;
  models.Evacuation.end();
  converter.setInternalMode("NORMAL");
  while (site.controllers.some(({ status }) => status.evacuation)) await delay(10);
  // Counts from the moment the evacuation was complete: with 800 ms for the evacuation and 1,500
  // ms since begin, the end took 700 ms.
  const end = performance.now() - begin - evacuation;
  // The converter goes before the site, so that it doesn't poll a line that has just been closed.
  await converter.dispose();
  await site.stop();
  return [
    { name: `the slowest door of ${count}`, value: Math.max(...waits), limit: 1000, unit: "ms" },
    { name: `evacuation of ${count} doors`, value: evacuation, limit: 3000, unit: "ms" },
    { name: "the end of it", value: end, limit: 3000, unit: "ms" },
  ];
}

/** Two people a second badge, at any doors. The requests that find it out must not fill the bus. */
async function measureBadges(models: Models): Promise<Figure[]> {
  const bus = 30;
  const count = 60;
  const site = await startSite({ controllers: mixedControllers(count, bus) });
  const converter = await drive(models, site.port, bus, count);
  const { listMap } = converter.controllersManager;
  while (listMap.size < count || [...listMap.values()].some(({ status }) => status !== "ONLINE"))
    await delay(100);
  // The first badge at a door takes more requests than those of the next minutes.
  for (const door of site.controllers) door.badge("C2448A", "in");
  await delay(15_000);

  const badged = new Map<number, number>();
  // The number of event records each door is taken to have by now. A door with any other number
  // would seem to have recorded its next badge at once.
  const known = new Map([...listMap.keys()].map((id) => [id, 2]));
  const waits: number[] = [];
  // Notes the doors whose number of records has changed since their badge. Deleting the door from
  // badged makes each badge count once, and the new quantity becomes the base for the second badge
  // there.
  const takeDown = async () => {
    const ids = { controller_id: [...listMap.keys()] };
    for (const { controller_id, quantity } of await models.ControllerEvent.table.groups(
      ["controller_id"],
      ids,
    )) {
      const time = badged.get(controller_id);
      if (time === undefined || quantity === known.get(controller_id)) continue;
      waits.push(performance.now() - time);
      badged.delete(controller_id);
      known.set(controller_id, quantity);
    }
  };
  const before = site.requests.length;
  const begin = performance.now();
  // One turn takes 500 ms, so 120 turns last a minute. As 23 and 60 share no factor, a lap reaches
  // each door once (0, 23, 46, 9 and so on), and a door has 30 seconds before its second badge
  // replaces the time noted for the first.
  for (let turn = 0; turn < 2 * count; turn++) {
    // Each door twice, in no order that a lap could follow.
    const [id = 0, door] = [...listMap][(turn * 23) % count] ?? [];
    site.controller(Number(door?.props.serial)).badge("C2448A", "in");
    badged.set(id, performance.now());
    // The end of a turn is reckoned from begin and not from the turn before, so that slow queries
    // don't stretch the pace: turn 3 ends at 2,000 ms whatever happened earlier.
    while (performance.now() < begin + (turn + 1) * 500) {
      await takeDown();
      await delay(20);
    }
  }
  // Taken before the wait for the last records, which would thin out the rate. 900 requests in
  // 60,000 ms make 15 a second.
  const frames = ((site.requests.length - before) * 1000) / (performance.now() - begin);
  // The latest badges still have no record here, and leaving them out would make the median look
  // better.
  while (badged.size > 0) {
    await takeDown();
    await delay(20);
  }
  await converter.dispose();
  await site.stop();
  return [
    {
      name: `from a badge at one of ${count} doors to its record`,
      value: median(waits),
      limit: 3000,
      unit: "ms",
    },
    { name: "requests on their bus", value: frames, limit: 17, unit: "a second" },
  ];
}

/** The first load reads the cards that wait to be written; one after a reconnect doesn't. */
async function measureLoad(models: Models): Promise<Figure[]> {
  // Both loads have 10,000 cards and differ in the controllers only. The statements for 4 are the
  // limit for 104, so a load that asks once per controller goes over it.
  const few = await load(models, 3, 4, 10_000);
  const many = await load(models, 4, 104, 10_000);
  return [
    { name: "first load of 104 controllers with 10,000 cards", value: many.ms, limit: 2000, unit: "ms" },
    { name: "statements of that load", value: many.statements, limit: few.statements, unit: "statements" },
    { name: "statements after a reconnect", value: many.again, limit: 1, unit: "statements" },
  ];
}

async function load(models: Models, bus: number, count: number, cards: number) {
  const { sequelize } = models.connection;
  // No site is started for this converter, so the port is merely a value in its row.
  const converterId = await store(models, 1, bus, count);
  const rows = await models.Controller.table.findAll({ converterId });
  // The converter's id keeps the numbers of the two loads apart, as long as there are no more than
  // a million cards: id 3 and index 5 give 3,000,005, which is 0000002DC6C5.
  const numbers = Array.from({ length: cards }, (_, index) => ({
    number: (converterId * 1_000_000 + index).toString(16).toUpperCase().padStart(12, "0"),
    active: 1,
  }));
  const identifiers = await models.Identifier.table.insertAll(numbers);
  // Deals the cards out in turn: 4 controllers get 2,500 each, 104 get 96 or 97.
  await models.ControllerAction.table.insertAll(
    identifiers.map(({ id }, index) => ({
      identifierId: id,
      controllerId: rows[index % count]?.id ?? 0,
      accessType: JSON.stringify({ accessTypeSource: "ever" }),
      statusFlags: JSON.stringify({ delete: false }),
    })),
  );

  const manager = new ControllerManager(converterId, driverServices(models));
  let statements = 0;
  // Counts what goes through the shared connection, whoever sends it. The name is what removeHook
  // needs to find the hook again.
  sequelize.addHook("beforeQuery", "count", () => {
    statements++;
  });
  const begin = performance.now();
  await manager.sync();
  const ms = performance.now() - begin;
  // The time zones of the controllers are looked up behind it.
  await delay(100);
  // Copied after the pause, so that late lookups count with the first load and not with the
  // second. With 7 statements here and 8 at the end, the reconnect took 1.
  const first = { ms, statements };
  await manager.sync();
  sequelize.removeHook("beforeQuery", "count");
  manager.stop();
  return { ...first, again: statements - first.statements };
}

/** What else runs on the machine holds it too, now and then: the median of several beginnings leaves that out. */
function measureEventLoop(models: Models): Promise<Figure> {
  const first = 10;
  const buses = 20;
  const count = 50;
  return withBuses({ first, buses, count }, async (ports) => {
    const ids: number[] = [];
    // Stored one after another in the order of the ports, so that the same index finds a port and
    // its id later on.
    for (const [bus, port] of ports.entries()) ids.push(await store(models, port, first + bus, count));

    const longest: number[] = [];
    for (let turn = 0; turn < 7; turn++) {
      let converters: ConvertorClass[] = [];
      // Starts all converters in one go, which is the heaviest moment, and lets them poll for
      // three seconds.
      const begin = async () => {
        converters = ports.map((port, bus) => start(models, port, ids[bus] ?? 0));
        await delay(3000);
      };
      longest.push(await holdOf(begin));
      // A converter without a connection does little work and would make the hold look short.
      if (converters.some(({ status }) => status !== "CONNECTED")) throw new Error("A bus was not polled");
      // They have to be gone before the next turn, or its new converters would poll the same ports
      // beside them.
      await Promise.all(converters.map((converter) => converter.dispose()));
    }
    const name = `longest hold of the event loop by ${buses} buses of ${count}`;
    return { name, value: median(longest), limit: 50, unit: "ms" };
  });
}

async function drive(models: Models, port: number, bus: number, count: number): Promise<ConvertorClass> {
  return start(models, port, await store(models, port, bus, count));
}

/**
 * Separate from storing, because the event loop measurement starts the same stored converters
 * seven times.
 */
function start(models: Models, port: number, id: number): ConvertorClass {
  return driveConverter(driverServices(models), { id, state: "ACTIVE" }, tcpPlace({ port }));
}

/** Stores a converter with the controllers of a bus, and answers its id. */
async function store(models: Models, port: number, bus: number, count: number): Promise<number> {
  const converterId = await storeConverter(models, port);
  // The same call that makes the controllers of a site in measureDoors and measureBadges. If the
  // two differed, the stored rows would not match what answers on the bus.
  const controllers = await storeControllers(models, mixedControllers(count, bus), { converterId });
  const zone = { days: 127, from: 0, to: 86_340_000, active: true, mode: 0 };
  // Two rows for each controller, numbered 1 and 2, so 104 controllers get 208.
  await models.ModePeriods.table.insertAll(
    controllers.flatMap(({ id: cntrlId }) => [1, 2].map((number) => ({ ...zone, number, cntrlId }))),
  );
  return converterId;
}
