import { join } from "node:path";
import { fill } from "../../bench/support/fill.ts";
import { openModels } from "../../src/models/database/open.ts";
import { noHours } from "./hours.ts";
import type { TestServer } from "./server.ts";

const HOUR = 3_600_000;

/** Gives a server people who worked on each of the first 22 days of a month, from about eight to about five. */
export async function fillMonth(server: TestServer, firstDay: number, people: number): Promise<void> {
  await server.stop();
  const models = await openModels({ dialect: "sqlite", storage: join(server.dataDir, "db/database.sqlite") });
  await fill(models.Entity, 3, { name: "'Zone ' || n", state: 1 });
  const department = {
    name: "'Department ' || n",
    accessTypeSource: "'entity'",
    isFlexitime: 0,
    parentId: 0,
  };
  await fill(models.Department, 3, department);
  await fill(models.Schedule, 3, {
    ...noHours,
    dayStartTime: 8 * HOUR,
    dayEndTime: 17 * HOUR,
    lunchStartTime: 12 * HOUR,
    lunchEndTime: 13 * HOUR,
    departmentId: "n",
  });
  await fill(models.Employee, people, {
    fullName: "printf('Person %03d', n)",
    accessTypeSource: "'department'",
    inGroup: 0,
    isGuest: 0,
    state: 1,
  });
  await fill(models.DepartmentsHasEmployee, people, { employeeId: "n", departmentsId: "1 + n % 3" });
  const pass = `n / ${people}`;
  await fill(models.AccessGateWayEvent, people * 22 * 2, {
    number: 1,
    type: 2,
    displayFlag: 1,
    direction: `${pass} % 2`,
    entityId: "1 + n % 3",
    employeeId: `1 + n % ${people}`,
    time: `${firstDay} + ${pass} / 2 * ${24 * HOUR} + ${8 * HOUR} + ${pass} % 2 * ${9 * HOUR} + n % 1000 * 1000`,
  });
  await models.connection.close();
  await server.start();
}
