import type { DepartmentRecord } from "../../../models/departments.ts";
import type { DetailedEmployee } from "../../../models/employee.ts";
import type { EmployeesLockModeRow } from "../../../models/employeesLockMode.ts";
import type { Models } from "../../../models/registry.ts";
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

/**
 * Reads everything that a timesheet is made from. It throws the result of a read that fails: people are paid by the report,
 * and without some of the records it would look as if they hadn't worked.
 */
export class TimesheetReader {
  constructor(
    private readonly models: Models,
    private readonly request: TimesheetRequest,
  ) {}

  /** Whether there is anything at all to read about these people. */
  async hasRecords(ids: readonly number[]): Promise<boolean> {
    const where = { ...this.request, selectedPersons: [...ids] };
    return ids.length > 0 && unwrap(await this.models.AccessGateWayEvent.isAnyReported(where));
  }

  async read(ids: number[]): Promise<TimesheetData> {
    const { Employee, Entity } = this.models;
    const { deleteEmployeeFlag, groupByDepartments, rateFlag } = this.request;
    const chosen = { sDepartmentId: 0, sEmployeesId: ids, deleteEmployeeFlag, groupByDepartments };
    // Somebody can have been removed in the meantime.
    const read = found(await Employee.readDataReportTest(chosen));
    const people = await this.peopleFrom(read?.generalInfo ?? []);
    const departments = await this.departmentsOf(people);
    const zoneRates = rateFlag === RATE_TYPE.ENTITYS ? unwrap(await Entity.getRates()) : new Map();
    await this.readPasses(people);
    await this.readAllPasses(people.filter(({ department }) => departments.get(department?.id)?.isFlexitime));
    return { people, departments, zoneRates };
  }

  private async peopleFrom(employees: readonly Employee[]): Promise<Person[]> {
    const { request } = this;
    const reasons = unwrap(await this.models.ReasonsLockMode.getAll());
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

  private async departmentsOf(people: readonly Person[]): Promise<TimesheetData["departments"]> {
    const ids = new Set(people.flatMap(({ department }) => department?.id ?? []));
    const departments = found(await this.models.Department.readDepartmentsReport([...ids])) ?? [];
    return new Map(departments.map((department) => [department.id, department]));
  }

  /** Only passes at doors with a zone count, on days without leave. */
  private async readPasses(people: readonly Person[]): Promise<void> {
    await eachPass(this.models, people, this.request, ({ lockDays, passes }, pass) => {
      if (pass.entityId && !lockDays.has(createDayKey(pass.time))) addPass(passes, pass);
    });
  }

  /** Here passes during leaves count, too, from the day before the report's first to the one after its last. */
  private async readAllPasses(people: readonly Person[]): Promise<void> {
    if (people.length === 0) return;
    const fromDate = createDayKey(this.request.fromDate) - MILLISECONDS_IN_DAY;
    const toDate = createDayKey(this.request.toDate) + 2 * MILLISECONDS_IN_DAY;
    await eachPass(this.models, people, { ...this.request, fromDate, toDate }, ({ allPasses }, pass) => {
      if (pass.entityId) addPass(allPasses, pass);
    });
  }
}
