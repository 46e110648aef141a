/*
 * Fills the memory of a simulated controller with cards that the database doesn't know, then has
 * them imported while the other doors are opened in turn. One run gives the total time, the
 * slowest door and the longest hold of the event loop. It is done with 1,000 and with 8,168 cards,
 * each on a new site and database, to compare the time per card.
 */
import { setTimeout as delay } from "node:timers/promises";
import { type Site, startSite } from "../simulator/index.ts";
import type { Models } from "../src/models/registry.ts";
import { controllerOf, driveSite } from "../test/support/devices.ts";
import type { Figure } from "./figure.ts";
import { withDatabase } from "./support/databases.ts";
import { holdOf, timeOf } from "./support/timing.ts";

/** The largest controller has cells for so many. */
const CARDS = 8168;
const FEW_CARDS = 1000;
const CARDS_ADDRESS = 0xc0;
const CARD_WRITE_POINTER = 0xbe;

/** How long it takes to take over a controller that was in use elsewhere, and what that costs the others. */
export default async function measure(): Promise<Figure[]> {
  const few = await readBack(FEW_CARDS);
  const many = await readBack(CARDS);
  const unit = "ms";
  return [
    { name: "8,168 unknown cards", value: many.time, limit: 60_000, unit },
    {
      name: "a card among them",
      value: many.time / CARDS / (few.time / FEW_CARDS),
      limit: 1.5,
      unit: "times one of 1,000",
    },
    { name: "the slowest door meanwhile", value: many.slowestDoor, limit: 2000, unit },
    { name: "longest hold of the event loop", value: many.hold, limit: 50, unit },
  ];
}

function readBack(count: number) {
  return withDatabase(async (models) => {
    const site = await startSite();
    try {
      // Without the await, the site would be stopped while the import is still running.
      return await takeOver(models, site, count);
    } finally {
      await site.stop();
    }
  });
}

async function takeOver(models: Models, site: Site, count: number) {
  const large = site.controllers.find(({ cells }) => cells > CARDS);
  if (!large) throw new Error("No controller has room for so many cards");
  const memory = large.memory(0xa0, 0);
  for (let card = 0; card < count; card++) {
    // A cell takes 8 bytes: the number in 6, lowest byte first, then 0x20ff in 2. Card 2 goes to
    // 0xc0 + 16 = 0xd0 with the number 0xa00002.
    memory.writeUIntLE(0xa00000 + card, CARDS_ADDRESS + card * 8, 6);
    memory.writeUInt16BE(0x20ff, CARDS_ADDRESS + card * 8 + 6);
  }
  // The pointer has 16 bits. 1,000 cards end at 0x2000, but 8,168 end at 0x10000, one more than
  // fits, and writeUInt16BE would throw without the cap.
  memory.writeUInt16BE(Math.min(CARDS_ADDRESS + count * 8, 0xffff), CARD_WRITE_POINTER);

  const converter = await driveSite(models, site);
  const controller = controllerOf(converter, large.serial);
  const others = site.controllers.filter((one) => one !== large);
  let slowestDoor = 0;
  const reading = async () => {
    converter.commands.queueControllerMaintenance(controller.props.id, "import", { cards: true });
    // Maintenance is looked at only between two doors, so the measured time can include one more
    // opening and pause after the import has ended.
    for (let turn = 0; controller.maintenance; turn++) {
      const door = controllerOf(converter, others[turn % others.length]?.serial ?? 0);
      const waited = await timeOf(async () => {
        const { status, message } = await converter.commands.openDoor(door.props.id, "in");
        if (status !== "OK") throw new Error(`The door stayed closed: ${message}`);
      });
      slowestDoor = Math.max(slowestDoor, waited);
      await delay(137);
    }
  };
  let hold = 0;
  const time = await timeOf(async () => {
    hold = await holdOf(reading);
  });
  const found = await models.ControllerMemory.table.count({ controllerId: controller.props.id });
  // An import that ended early would look fast, so the time counts only if each card has arrived.
  if (found !== count) throw new Error(`${found} cards were found`);
  await converter.dispose();
  // What the opened doors have written is still on its way into the tables.
  for (const { journal } of converter.controllersManager.listMap.values()) await journal.store.work;
  await converter.services.accessGate.stop();
  return { time, slowestDoor, hold };
}
