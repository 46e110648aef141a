import type { DepartmentRecord } from "../../../models/departments.ts";
import type { DetailedEmployee } from "../../../models/employee.ts";
import type { EmployeesLockModeRow } from "../../../models/employeesLockMode.ts";
import { models } from "../../../models/index.ts";
import { found, unwrap } from "../../../utils/response.ts";
import { unhurried } from "../../../utils/unhurried.ts";
import { RATE_TYPE } from "../generalType.ts";
import { createDayKey, MILLISECONDS_IN_DAY } from "../helpers.ts";
import { addPass, eachPass, type PassesByDay } from "../passes.ts";
import type { LockDay } from "../types.ts";
import { lockDaysOf } from "./lockDays.ts";
import type { TimesheetRequest } from "./request.ts";
import type { Worker } from "./shifts.ts";
import { workZonesOf } from "./workZones.ts";

type Employee = DetailedEmployee & { lockModes: EmployeesLockModeRow[] };

/** Somebody whom the report is about. */
export interface Person extends Worker {
  fullName: string;
  /** Of several departments the hours of the first count. */
  department?: { id: number; name: string };
  personalRate: number | null;
  lockDays: ReadonlyMap<number, LockDay>;
  passes: PassesByDay;
  allPasses: PassesByDay;
}

export interface TimesheetData {
  people: Person[];
  departments: ReadonlyMap<number | undefined, DepartmentRecord>;
  /** They are only read if the report asks for them. */
  zoneRates: ReadonlyMap<number, number | null>;
}

/** Whether there is anything at all to read about them. */
export async function hasRecords(ids: readonly number[], request: TimesheetRequest): Promise<boolean> {
  const where = { ...request, selectedPersons: [...ids] };
  return ids.length > 0 && unwrap(await models.AccessGateWayEvent.isAnyReported(where));
}

/**
 * Everything that the timesheet of these people is made from. It throws the result of a read that fails: people are paid by
 * the report, and without some of the records it would look as if they hadn't worked.
 */
export async function readTimesheet(ids: number[], request: TimesheetRequest): Promise<TimesheetData> {
  const { deleteEmployeeFlag, groupByDepartments } = request;
  const chosen = { sDepartmentId: 0, sEmployeesId: ids, deleteEmployeeFlag, groupByDepartments };
  // Somebody can have been removed in the meantime.
  const read = found(await models.Employee.readDataReportTest(chosen));
  const people = await peopleFrom(read?.generalInfo ?? [], request);
  const departments = await readDepartments(people);
  const zoneRates =
    request.rateFlag === RATE_TYPE.ENTITYS ? unwrap(await models.Entity.getRates()) : new Map();
  await readPasses(people, request);
  const isFlexible = ({ department }: Person) => departments.get(department?.id)?.isFlexitime;
  await readAllPasses(people.filter(isFlexible), request);
  return { people, departments, zoneRates };
}

async function peopleFrom(employees: readonly Employee[], request: TimesheetRequest): Promise<Person[]> {
  const reasons = unwrap(await models.ReasonsLockMode.getAll());
  const abbreviations = new Map(reasons.map(({ id, abbreviation }) => [id, abbreviation]));
  const people: Person[] = [];
  for await (const employee of unhurried(employees)) {
    const { id, fullName, personalRate, departmentsInfo, lockModes } = employee;
    people.push({
      id,
      fullName,
      personalRate,
      department: departmentsInfo[0],
      lockDays: lockDaysOf(lockModes, abbreviations, request),
      isWorkZone: request.workZoneFlag ? workZonesOf(employee) : undefined,
      passes: new Map(),
      allPasses: new Map(),
    });
  }
  return people;
}

async function readDepartments(people: readonly Person[]): Promise<TimesheetData["departments"]> {
  const ids = new Set(people.flatMap(({ department }) => department?.id ?? []));
  const departments = found(await models.Department.readDepartmentsReport([...ids])) ?? [];
  return new Map(departments.map((department) => [department.id, department]));
}

/** Only passes at doors with a zone count, on days without leave. */
async function readPasses(people: readonly Person[], request: TimesheetRequest): Promise<void> {
  await eachPass(people, request, request, ({ lockDays, passes }, pass) => {
    if (pass.entityId && !lockDays.has(createDayKey(pass.time))) addPass(passes, pass);
  });
}

/** Here passes during leaves count, too, from the day before the report's first to the one after its last. */
async function readAllPasses(people: readonly Person[], request: TimesheetRequest): Promise<void> {
  if (people.length === 0) return;
  const fromDate = createDayKey(request.fromDate) - MILLISECONDS_IN_DAY;
  const toDate = createDayKey(request.toDate) + 2 * MILLISECONDS_IN_DAY;
  await eachPass(people, request, { fromDate, toDate }, ({ allPasses }, pass) => {
    if (pass.entityId) addPass(allPasses, pass);
  });
}
