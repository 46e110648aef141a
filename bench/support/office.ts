import { type Controller, mixedControllers, type Site, startSite } from "../../simulator/index.ts";
import { CARDS_BASE_ADDRESS, cardLayoutOf } from "../../src/core/cardLayout.ts";
import { RowState } from "../../src/models/database/removal.ts";
import type { Models } from "../../src/models/registry.ts";
import { storeControllers, storeConverter } from "./doors.ts";
import { fill } from "./fill.ts";

/* A site of ordinary size on an ordinary day: everybody has a card, and all doors hold the cards that they should. */

export const PEOPLE = 3000;

/** Who is in the last two may enter one of the two zones, and everybody else both. */
export const DEPARTMENTS = 10;

const FIRST_SERIAL = 10;
const [BUSES, DOORS_A_BUS] = [8, 25];

/** What an exchange takes on a real line. */
const ANSWER_MS = 20;

const { cellSize, write } = cardLayoutOf({});

export function numberOf(card: number): string {
  return (0xa00000 + card).toString(16).toUpperCase().padStart(12, "0");
}

function cellOf(card: number): Uint8Array {
  return write({ code: Buffer.from(numberOf(card), "hex"), access: 0xff });
}

/** Whether the memory of a door has the card, with access. */
export function isOpenedBy(door: Controller, card: number): boolean {
  const memory = door.memory(0xa0, 0);
  const place = memory.indexOf(cellOf(card).subarray(0, -1), CARDS_BASE_ADDRESS);
  return place !== -1 && memory[place + cellSize - 1] !== 0;
}

export function startOffice(): Promise<Site[]> {
  const doorsOf = (serial: number) =>
    mixedControllers(DOORS_A_BUS, serial).map(({ address, serial }) => ({ address, serial, cells: 4096 }));
  return Promise.all(
    Array.from({ length: BUSES }, async (_, bus) => {
      const serial = FIRST_SERIAL + bus;
      const site = await startSite({ serial, controllers: doorsOf(serial) });
      site.fault("late", { times: Number.POSITIVE_INFINITY, ms: ANSWER_MS });
      return site;
    }),
  );
}

/** Stores the people, and puts their cards into the doors: number n into cell n. */
export async function fillOffice(models: Models, sites: readonly Site[]): Promise<void> {
  const { Department, DepartmentsHasEmployee, Employee, Entity, Identifier, Parameter, Period } = models;
  const zones = await Entity.table.insertAll(
    ["North", "South"].map((name) => ({ name, state: RowState.ON })),
  );
  const wholeDay = { number: 1, days: 127, from: 0, to: 86_340_000, active: true };
  await Period.table.insertAll(zones.map(({ id }) => ({ ...wholeDay, entityId: id })));
  for (let id = 1; id <= DEPARTMENTS; id++) {
    const zone = zones[id - DEPARTMENTS + 1];
    const accessTypeSource = zone ? "entity" : "allow";
    await Department.table.insert({ name: `Department ${id}`, accessTypeSource, parentId: 0 });
    await Parameter.table.insert({ departmentId: id, entityId: zone?.id, accessTypeSource: "ever" });
  }
  await fill(Employee, PEOPLE, {
    fullName: "'Person ' || n",
    accessTypeSource: "'department'",
    inGroup: 0,
    isGuest: 0,
    state: RowState.ON,
  });
  const departmentsId = `1 + (n - 1) % ${DEPARTMENTS}`;
  await fill(DepartmentsHasEmployee, PEOPLE, { employeeId: "n", departmentsId });
  const number = `printf('%012X', ${0xa00000} + n)`;
  await fill(Identifier, PEOPLE, { number, active: RowState.ON, isGuest: 0, employeeId: "n" });

  for (const { controllers, port } of sites) {
    const converterId = await storeConverter(models, port);
    for (const [index, door] of controllers.entries()) {
      const zone = index % zones.length;
      const [row] = await storeControllers(models, [door], { converterId, entityId: zones[zone]?.id });
      // The department of the other zone.
      const shutOut = zone === 0 ? 0 : DEPARTMENTS - 1;
      const isIn = (card: number) => card % DEPARTMENTS !== shutOut;
      for (let card = 1; card <= PEOPLE; card++)
        if (isIn(card)) door.memory(0xa0, 0).set(cellOf(card), CARDS_BASE_ADDRESS + (card - 1) * cellSize);
      await models.connection.sequelize.query(
        `INSERT INTO "ControllerMemories"
           ("memoryFrom", "memoryTo", "updateTime", "configIdentifier", "identifierId", "controllerId")
         SELECT ("id" - 1) * ${cellSize}, "id" * ${cellSize} - 1, ${Date.now()},
           '{"accessTypeSource":"ever","activePeriodMask":null}', "id", ${row?.id}
         FROM "Identifiers" WHERE "id" % ${DEPARTMENTS} <> ${shutOut}`,
      );
    }
  }
  // The first writes of the server would wait for that.
  await models.connection.gather();
}
