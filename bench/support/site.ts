import type { Models } from "../../src/models/registry.ts";
import { noHours } from "../../test/support/hours.ts";
import { fill } from "./fill.ts";

/** The controllers of a filled site. Through the door of the last one hardly anybody passes. */
export const CONTROLLERS = 100;

/** Zones, controllers, and people with three cards each, who follow the rules of their departments. */
export async function fillSite(models: Models, people: number): Promise<void> {
  const line = {
    state: "'ACTIVE'",
    address: "'10.0.0.5'",
    port: 1000,
    connType: "'TCP'",
    status: "'CREATED'",
  };
  await fill(models.Converter, 1, line);
  await fill(models.Entity, 50, { name: "'Zone ' || n", state: 1 });
  await fill(models.Controller, CONTROLLERS, {
    idOnBus: "n",
    type: "'G1'",
    serial: "n",
    inverseDirection: 0,
    clearMemory: 0,
    activeGeneralTime: 1,
    converterId: 1,
    entityId: "1 + n % 50",
  });
  await fill(models.Employee, people, {
    fullName: "'Person ' || n",
    accessTypeSource: "'department'",
    inGroup: 0,
    isGuest: 0,
    state: 1,
  });
  await fill(models.Department, 50, {
    name: "'Department ' || n",
    accessTypeSource: "'entity'",
    isFlexitime: 0,
    parentId: "n / 2",
  });
  await fill(models.DepartmentsHasEmployee, people, { employeeId: "n", departmentsId: "1 + n % 50" });
  await fill(models.Parameter, 50 * 50, {
    departmentId: "1 + n % 50",
    entityId: "1 + n / 50 % 50",
    accessTypeSource: "'ever'",
  });
  await fill(models.Identifier, 3 * people, {
    number: "printf('%012X', n)",
    active: 1,
    isGuest: 0,
    employeeId: `1 + n % ${people}`,
  });
}

/** Adds passages, half a minute apart, in a filled site. */
export async function fillPassages(models: Models, quantity: number): Promise<void> {
  const people = await models.Employee.table.count();
  const time = `${await models.AccessGateWayEvent.table.count()} * 30000 + n * 30000`;
  await fill(models.AccessGateWayEvent, quantity, {
    number: "n",
    direction: "n % 2",
    type: 8,
    time,
    displayFlag: 1,
    cntrlId: `1 + n % ${CONTROLLERS - 1}`,
    employeeId: `1 + n * 7919 % ${people}`,
    identId: `1 + n * 7919 % ${people}`,
    entityId: "1 + n % 50",
  });
}

/** Everything else that grows with the years, in a filled site: what the doors reported and hold, and who had which card. */
export async function fillRecords(models: Models, quantity: number): Promise<void> {
  const controller = `1 + n % ${CONTROLLERS}`;
  const card = `1 + n % ${await models.Identifier.table.count()}`;
  const person = `1 + n % ${await models.Employee.table.count()}`;
  const time = "1700000000000 + n * 30000";
  await fill(models.ControllerEvent, quantity, {
    code: "printf('%012X', n)",
    addrInBank: "n % 255",
    type: "'X'",
    type_num: 8,
    direction: "n % 2",
    time,
    controller_id: controller,
  });
  await fill(models.ControllerMemory, quantity / 2, {
    memoryFrom: "n * 8",
    memoryTo: "n * 8 + 7",
    updateTime: time,
    configIdentifier: `'""'`,
    controllerId: controller,
    identifierId: card,
  });
  const entry = { codeEvent: "'IDENTIFIER_ADD_OK'", time, patternAssets: "'{}'", user: "'root'" };
  await fill(models.IdentifierLog, quantity / 10, { ...entry, identifierId: card, employeeId: person });
  await fill(models.EmployeeLog, quantity / 10, { ...entry, employeeId: person });
}

/** Gives the departments of a filled site their hours, and everybody four passes on each of 22 days from the first on. */
export async function fillWorkdays(models: Models, firstDay = 0): Promise<void> {
  const hour = 3_600_000;
  await fill(models.Schedule, 50, {
    ...noHours,
    dayStartTime: 8 * hour,
    dayEndTime: 17 * hour,
    lunchStartTime: 12 * hour,
    lunchEndTime: 13 * hour,
    departmentId: "n",
  });
  const people = await models.Employee.table.count();
  const pass = `n / ${people}`;
  await fill(models.AccessGateWayEvent, people * 22 * 4, {
    number: 1,
    type: 2,
    displayFlag: 1,
    direction: `${pass} % 2`,
    entityId: "1 + n % 50",
    employeeId: `1 + n % ${people}`,
    time: `${firstDay} + ${pass} / 4 * ${24 * hour} + ${8 * hour} + ${pass} % 4 * ${3 * hour} + n % 1000 * 1000`,
  });
}
