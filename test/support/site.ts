import type { Models } from "../../src/models/registry.ts";
import { noHours } from "./hours.ts";

const zone = { state: 1, isPeriodInheritance: false };
const hours = { ...noHours, dayStartTime: 32_400_000, dayEndTime: 64_800_000, startLate: 300_000 };
const time = 1_790_000_000_000;

/** Tables that others refer to come first. In an empty database the first row of each gets the id 1. */
const site = {
  Converter: [{ name: "Gate", state: "ACTIVE", address: "10.0.0.5", port: 1000, connType: "TCP" }],
  Entity: [
    { ...zone, name: "Office" },
    { ...zone, name: "Yard" },
  ],
  Controller: [
    { idOnBus: 2, type: "G1", serial: "100", inverseDirection: false, converterId: 1, entityId: 1 },
  ],
  ControllerEvent: [{ code: "000000C2448A", addrInBank: 0, type: "X", type_num: 0, time, controller_id: 1 }],
  ReasonsLockMode: [{ fullTitel: "Holiday", abbreviation: "H" }],
  Employee: [{ fullName: "Anna Berg", accessTypeSource: "department", isGuest: false, state: 1 }],
  Identifier: [{ number: "000000C2448A", active: 1, employeeId: 1 }],
  Department: [{ name: "Office", accessTypeSource: "allow" }],
  Schedule: [{ ...hours, departmentId: 1 }],
  Period: [{ number: 1, days: 31, from: 28_800_000, to: 64_800_000, active: true, entityId: 1 }],
  Parameter: [{ departmentId: 1, accessTypeSource: "ever", isWorkZone: "yes" }],
  DepartmentsHasEmployee: [{ employeeId: 1, departmentsId: 1 }],
  PassPoint: [{ state: true, controllerId: 1, insideEntityId: 1, outsideEntitysId: 2 }],
  AccessGateWayEvent: [
    { number: 0xc2448a, direction: 0, type: 8, time, cntrlId: 1, employeeId: 1, passPointId: 1, entityId: 1 },
  ],
  EmployeeLog: [{ codeEvent: "EMPLOYEE_ADD_OK", time, patternAssets: "{}", user: "root", employeeId: 1 }],
  IdentifierLog: [{ codeEvent: "IDENTIFIER_ADD_OK", time, user: "root", employeeId: 1, identifierId: 1 }],
  ModePeriods: [{ number: 1, days: 127, from: 0, to: 86_340_000, active: true, mode: 2, cntrlId: 1 }],
  EmployeesLockMode: [
    { dateFrom: time, dateTo: time + 1000, status: true, substatus: 2, employeeId: 1, reasonId: 1 },
  ],
} as const;

export const siteTables = Object.keys(site) as (keyof typeof site)[];

/**
 * Fills all tables of doors, people and rules that can be dumped, in a new database: an office behind a yard, one
 * door between them, and one person with a card. The yard, which is the parent, has the higher id.
 */
export async function insertSite(models: Models): Promise<void> {
  for (const name of siteTables) {
    const table = models[name].table as { insertAll(rows: readonly object[]): Promise<unknown> };
    await table.insertAll(site[name]);
  }
  await models.Entity.table.update({ parentId: 2 }, { id: 1 });
}
