import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { mixedControllers } from "../simulator/index.ts";
import type { Models } from "../src/models/registry.ts";
import { startThread } from "../src/utils/thread.ts";
import { useSettings } from "../test/support/settings.ts";
import type { Figure } from "./figure.ts";

// What a new installation has. The driver reads it when it is loaded.
process.env.CONVERTER_POLLING_INERVAL = "101";
for (const name of ["CONVERTER", "CONTROLLER", "CONTROLLER_MANAGER"]) process.env[`${name}_LOG_LEVEL`] = "2";

const { AccessGateWayClass } = await import("../src/core/accessGatewayClass.ts");
const { VantelDeviceMangager } = await import("../src/core/deviceManager.ts");
const { ControllerTypeNum } = await import("../src/core/vantelTypes.ts");
const { WorkersMangementHandlerClass } = await import("../src/core/workersManagment.ts");
const { openModels } = await import("../src/models/database/open.ts");
const { RowState } = await import("../src/models/database/removal.ts");
const { ok } = await import("../src/utils/response.ts");

const CARD = "000000E00000";
const FIRST_SERIAL = 10;

/** Cells of a controller's memory that hold no cards, and those that its cards leave free. */
const OTHER_CELLS = 24;
const FREE_CELLS = 8;

useSettings({ auto_sync_identifiers: true, auto_sync_time_zone: true });

/** How soon a changed card is known at all doors of a large site, each of which is full of others. */
export default async function measure(): Promise<Figure[]> {
  return [...(await measureCard(20, 25, 15_000)), ...(await measureCard(1, 104, 20_000))];
}

async function measureCard(buses: number, count: number, limit: number): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), "tessaro-bench-"));
  const models = await openModels({ dialect: "sqlite", storage: join(folder, "database.sqlite") });
  const worker = startThread(new URL("./buses/worker", import.meta.url), {
    workerData: { first: FIRST_SERIAL, buses, count },
  });
  const [ports] = (await once(worker, "message")) as [number[]];
  const owner = await fill(models, ports, count);
  const accessGate = new AccessGateWayClass(models);
  accessGate.isReady = true;
  const manager = new VantelDeviceMangager({ models, accessGate }, async () => []);
  await manager.init();
  const handler = new WorkersMangementHandlerClass(models, manager.cards);
  const doors = () =>
    [...manager.converter.workList.values()].flatMap(({ controllersManager }) => [
      ...controllersManager.listMap.values(),
    ]);
  const isQuiet = () =>
    doors().every(({ resources, status }) => status === "ONLINE" && !resources.scheduleSmart.isReady());
  while (doors().length < buses * count || !isQuiet()) await delay(100);

  const { id: identifierId } = await models.Identifier.table.insert({ number: CARD, employeeId: owner });
  /** Until all doors have acknowledged what the change means for them. */
  const change = async (active: number, holders: number) => {
    await models.Identifier.table.update({ active }, { id: identifierId });
    const begin = performance.now();
    await models.Identifier.events.tell("IDENTIFIER_UPDATE", ok("A changed card", { identifierId }));
    const isDone = async () =>
      (await models.ControllerMemory.table.count({ identifierId })) === holders &&
      (await models.ControllerAction.table.count()) === 0;
    while (!(await isDone())) await delay(100);
    return performance.now() - begin;
  };
  try {
    const all = buses * count;
    // After its start the server is busy comparing what the doors hold with its tables.
    await change(RowState.ON, all);
    await change(RowState.REMOVED, 0);
    const added = await change(RowState.ON, all);
    const removed = await change(RowState.REMOVED, 0);
    return [
      { name: `a new card in ${all} full doors, ${count} on a bus`, value: added, limit, unit: "ms" },
      { name: "a removed one out of them", value: removed, limit, unit: "ms" },
    ];
  } finally {
    handler.stop();
    await manager.stop();
    await worker.terminate();
    await models.connection.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** One zone with all doors, a person who may enter it, and the cards that are in the doors. */
async function fill(models: Models, ports: readonly number[], count: number): Promise<number> {
  const { connection, Controller, Converter, Employee, Entity, Identifier, Parameter, Period } = models;
  const { id: entityId } = await Entity.table.insert({ name: "Site", isPeriodInheritance: false, state: 1 });
  await Period.table.insert({ number: 1, days: 127, from: 0, to: 86_340_000, active: true, entityId });
  const person = { fullName: "Anna Berg", accessTypeSource: "allow", isGuest: false, state: 1 };
  const { id: owner } = await Employee.table.insert(person);
  await Parameter.table.insert({ employeeId: owner, accessTypeSource: "ever" });
  const numbers = Array.from({ length: 8192 }, (_, index) => (0xa00000 + index).toString(16).toUpperCase());
  await Identifier.table.insertAll(
    numbers.map((number) => ({ number: `000000${number}`, active: 1, employeeId: owner })),
  );
  for (const [bus, port] of ports.entries()) {
    const place = { address: "127.0.0.1", port, connType: "TCP", state: "ACTIVE" };
    const { id: converterId } = await Converter.table.insert(place);
    const controllers = mixedControllers(count, FIRST_SERIAL + bus);
    const rows = await Controller.table.insertAll(
      controllers.map(({ address, serial, type = 0 }) => ({
        idOnBus: address,
        serial: String(serial),
        type: ControllerTypeNum[type] ?? "",
        state: "ACTIVE",
        inverseDirection: false,
        converterId,
        entityId,
      })),
    );
    for (const [index, { id }] of rows.entries()) {
      const cards = (controllers[index]?.cells ?? 0) - OTHER_CELLS - FREE_CELLS;
      await connection.sequelize.query(
        `INSERT INTO "ControllerMemories"
           ("memoryFrom", "memoryTo", "updateTime", "configIdentifier", "identifierId", "controllerId")
         SELECT ("id" - 1) * 8, "id" * 8 - 1, ${Date.now()}, '""', "id", ${id} FROM "Identifiers" WHERE "id" <= ${cards}`,
      );
    }
  }
  return owner;
}
