import type { Models } from "../../src/models/registry.ts";

/** The controllers of a filled site. Through the door of the last one hardly anybody passes. */
export const CONTROLLERS = 100;

/** Everything here is made by the database itself: that takes seconds for a million rows. */
async function fill({ connection }: Models, table: string, quantity: number, columns: object): Promise<void> {
  const stamps = {
    createdAt: "'2026-01-01 00:00:00.000 +00:00'",
    updatedAt: "'2026-01-01 00:00:00.000 +00:00'",
  };
  const cells: [string, unknown][] = Object.entries({ ...columns, ...stamps });
  await connection.sequelize.query(`
    INSERT INTO "${table}" (${cells.map(([name]) => `"${name}"`)})
    WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${quantity})
    SELECT ${cells.map(([, value]) => value)} FROM numbers`);
}

/** Zones, controllers, and people with three cards each, who follow the rules of their departments. */
export async function fillSite(models: Models, people: number): Promise<void> {
  const line = {
    state: "'ACTIVE'",
    address: "'10.0.0.5'",
    port: 1000,
    connType: "'TCP'",
    status: "'CREATED'",
  };
  await fill(models, "Converters", 1, line);
  await fill(models, "Entities", 50, { name: "'Zone ' || n", state: 1 });
  await fill(models, "Controllers", CONTROLLERS, {
    ...{ idOnBus: "n", type: "'G1'", serial: "n", inverseDirection: 0, clearMemory: 0, activeGeneralTime: 1 },
    ...{ converterId: 1, entityId: "1 + n % 50" },
  });
  await fill(models, "Employees", people, {
    ...{ fullName: "'Person ' || n", accessTypeSource: "'department'", inGroup: 0, isGuest: 0, state: 1 },
  });
  await fill(models, "Departments", 50, {
    ...{ name: "'Department ' || n", accessTypeSource: "'entity'", isFlexitime: 0, parentId: "n / 2" },
  });
  await fill(models, "DepartmentsHasEmployees", people, { employeeId: "n", departmentsId: "1 + n % 50" });
  await fill(models, "Parameters", 50 * 50, {
    ...{ departmentId: "1 + n % 50", entityId: "1 + n / 50 % 50", accessTypeSource: "'ever'" },
  });
  await fill(models, "Identifiers", 3 * people, {
    ...{ number: "printf('%012X', n)", active: 1, isGuest: 0, employeeId: `1 + n % ${people}` },
  });
}

/** Adds passages, half a minute apart, in a filled site. */
export async function fillPassages(models: Models, quantity: number): Promise<void> {
  const people = await models.Employee.table.count();
  const time = `${await models.AccessGateWayEvent.table.count()} * 30000 + n * 30000`;
  await fill(models, "AccessGateWayEvents", quantity, {
    ...{ number: "n", direction: "n % 2", type: 8, time, displayFlag: 1 },
    ...{
      cntrlId: `1 + n % ${CONTROLLERS - 1}`,
      employeeId: `1 + n * 7919 % ${people}`,
      entityId: "1 + n % 50",
    },
  });
}
