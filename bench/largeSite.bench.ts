import { setTimeout as delay } from "node:timers/promises";
import { mixedControllers } from "../simulator/index.ts";
import { RowState } from "../src/models/database/removal.ts";
import type { Models } from "../src/models/registry.ts";
import { ok } from "../src/utils/response.ts";
import type { Figure } from "./figure.ts";
import { withBuses } from "./support/buses.ts";
import { withDatabase } from "./support/databases.ts";
import { storeControllers, storeConverter, storeZone, withDoors } from "./support/doors.ts";

const CARD = "000000E00000";
const FIRST_SERIAL = 10;

/** Cells of a controller's memory that hold no cards, and those that its cards leave free. */
const OTHER_CELLS = 24;
const FREE_CELLS = 8;

/** How soon a changed card is known at all doors of a large site, each of which is full of others. */
export default async function measure(): Promise<Figure[]> {
  return [...(await measureCard(20, 25, 15_000)), ...(await measureCard(1, 104, 20_000))];
}

function measureCard(buses: number, count: number, limit: number): Promise<Figure[]> {
  return withBuses({ first: FIRST_SERIAL, buses, count }, (ports) =>
    withDatabase(async (models) => {
      const owner = await fill(models, ports, count);
      return withDoors(models, () => changeCard(models, owner, count, limit));
    }),
  );
}

async function changeCard(
  models: Models,
  employeeId: number,
  count: number,
  limit: number,
): Promise<Figure[]> {
  const all = await models.Controller.table.count();
  const { id: identifierId } = await models.Identifier.table.insert({ number: CARD, employeeId });
  /** Changes the card, and answers how long it took until all doors had acknowledged what that means for them. */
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
  // After its start the server is busy comparing what the doors hold with its tables.
  await change(RowState.ON, all);
  await change(RowState.REMOVED, 0);
  const added = await change(RowState.ON, all);
  const removed = await change(RowState.REMOVED, 0);
  return [
    { name: `a new card in ${all} full doors, ${count} on a bus`, value: added, limit, unit: "ms" },
    { name: "a removed one out of them", value: removed, limit, unit: "ms" },
  ];
}

/** One zone with all doors, a person who may enter it, and the cards that are in the doors. Answers who that is. */
async function fill(models: Models, ports: readonly number[], count: number): Promise<number> {
  const { zone: entityId, owner } = await storeZone(models);
  const numbers = Array.from({ length: 8192 }, (_, index) => (0xa00000 + index).toString(16).toUpperCase());
  await models.Identifier.table.insertAll(
    numbers.map((number) => ({ number: `000000${number}`, active: 1, employeeId: owner })),
  );
  for (const [bus, port] of ports.entries()) {
    const converterId = await storeConverter(models, port);
    const controllers = mixedControllers(count, FIRST_SERIAL + bus);
    const rows = await storeControllers(models, controllers, { converterId, entityId });
    for (const [index, { id }] of rows.entries()) {
      const cards = (controllers[index]?.cells ?? 0) - OTHER_CELLS - FREE_CELLS;
      await models.connection.sequelize.query(
        `INSERT INTO "ControllerMemories"
           ("memoryFrom", "memoryTo", "updateTime", "configIdentifier", "identifierId", "controllerId")
         SELECT ("id" - 1) * 8, "id" * 8 - 1, ${Date.now()}, '""', "id", ${id} FROM "Identifiers" WHERE "id" <= ${cards}`,
      );
    }
  }
  return owner;
}
