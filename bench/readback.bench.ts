import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { setTimeout as delay } from "node:timers/promises";
import { startSite } from "../simulator/index.ts";
import type { Figure } from "./figure.ts";

// What a new installation has. The driver reads it when it is loaded.
process.env.CONVERTER_POLLING_INERVAL = "101";
for (const name of ["CONVERTER", "CONTROLLER", "CONTROLLER_MANAGER"]) process.env[`${name}_LOG_LEVEL`] = "2";

const { openModels } = await import("../src/models/database/open.ts");
const { controllerOf, driveSite } = await import("../test/support/devices.ts");

/** As many as the largest controller has cells for. */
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

async function readBack(count: number) {
  const folder = mkdtempSync(join(tmpdir(), "tessaro-bench-"));
  const models = await openModels({ dialect: "sqlite", storage: join(folder, "database.sqlite") });
  const site = await startSite();
  const large = site.controllers.find(({ cells }) => cells > CARDS);
  if (!large) throw new Error("No controller has room for so many cards");
  const memory = large.memory(0xa0, 0);
  for (let card = 0; card < count; card++) {
    memory.writeUIntLE(0xa00000 + card, CARDS_ADDRESS + card * 8, 6);
    memory.writeUInt16BE(0x20ff, CARDS_ADDRESS + card * 8 + 6);
  }
  memory.writeUInt16BE(Math.min(CARDS_ADDRESS + count * 8, 0xffff), CARD_WRITE_POINTER);

  const converter = await driveSite(models, site);
  const controller = controllerOf(converter, large.serial);
  const others = site.controllers.filter((one) => one !== large);
  const loop = monitorEventLoopDelay({ resolution: 1 });
  loop.enable();
  const begin = performance.now();
  let slowestDoor = 0;
  converter.commands.queueControllerMaintenance(controller.props.id, "import", { cards: true });
  for (let turn = 0; controller.maintenance; turn++) {
    const asked = performance.now();
    const door = controllerOf(converter, others[turn % others.length]?.serial ?? 0);
    const { status, message } = await converter.commands.openDoor(door.props.id, "in");
    if (status !== "OK") throw new Error(`The door stayed closed: ${message}`);
    slowestDoor = Math.max(slowestDoor, performance.now() - asked);
    await delay(137);
  }
  const time = performance.now() - begin;
  loop.disable();
  const found = await models.ControllerMemory.table.count({ controllerId: controller.props.id });
  if (found !== count) throw new Error(`${found} cards were found`);
  await converter.dispose();
  // What the opened doors have written is still on its way into the tables.
  for (const { journal } of converter.controllersManager.listMap.values()) await journal.store.work;
  await converter.services.accessGate.stop();
  await site.stop();
  await models.connection.close();
  rmSync(folder, { recursive: true, force: true });
  return { time, slowestDoor, hold: loop.max / 1e6 };
}
