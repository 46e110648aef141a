import { isOutdated, type Opened, outdated } from "../models/database/outdated.ts";
import { DELETED, type EmployeesLockModeRow, type LockPeriod } from "../models/employeesLockMode.ts";
import type { Models } from "../models/registry.ts";
import { attempt, type BasicResponse, failure, isOk, ok, unwrap } from "../utils/response.ts";
import { type LockPeriodState, lockPeriodState } from "./lockPeriodState.ts";
import { ModuleLog } from "./moduleLog.ts";

/** Whether an employee's cards are out of the controllers for a period, or nothing is to be done for it. */
const STATE_TYPE = { IN_PROCESS: 1, DISACTIVE: 2 };

/** The numbers that stand for them in the table. */
const substatuses: Record<LockPeriodState, number> = { ACTIVE: 1, WAITING: 2, COMPLETED: 3, BLOCKED: 4 };

/** What operators enter. */
export type LockPeriodInput = Pick<
  EmployeesLockModeRow,
  "dateFrom" | "dateTo" | "status" | "reasonId" | "isIncludeReport"
>;

/** A period as the pages show it. */
export type ShownLockPeriod = Omit<LockPeriod, "substatus"> & { substatus: LockPeriodState };

const log = new ModuleLog("EMPLOYEE_LOCK_MODE");

/** The spans of time in which an employee's cards open no door. Two of one employee never share an instant. */
export class EmployeeLockModeClass {
  constructor(private readonly models: Pick<Models, "EmployeesLockMode" | "connection">) {}

  addPeriod(period: LockPeriodInput & { employeeId: number }): Promise<BasicResponse<ShownLockPeriod>> {
    return this.save("LOCK_MODE_ADD", async () => {
      const { dateFrom, dateTo, status, reasonId, isIncludeReport, employeeId } = period;
      const substatus = enteredSubstatus(period);
      const row = { dateFrom, dateTo, status, reasonId, isIncludeReport, employeeId, substatus };
      await this.refuseOverlap(period, employeeId, "LOCK_MODE_ADD_ERROR_TIME_ALREADY_EXISTS");
      return ok("Period added done successfully", shown(unwrap(await this.table.addPeriod(row))));
    });
  }

  updatePeriod(
    period: LockPeriodInput & { id: number },
    opened: Opened = {},
  ): Promise<BasicResponse<ShownLockPeriod>> {
    return this.save("LOCK_MODE_UPDATE", async () => {
      const { id, dateFrom, dateTo, status, reasonId, isIncludeReport } = period;
      const substatus = enteredSubstatus(period);
      const stored = unwrap(await this.table.getById(id));
      if (stored.deleteStatus === DELETED || isOutdated(stored, opened)) return outdated();
      await this.refuseOverlap(period, stored.employeeId, "LOCK_MODE_UPDATE_ERROR_TIME_ALREADY_EXISTS");
      const row = { id, dateFrom, dateTo, status, reasonId, isIncludeReport, substatus };
      unwrap(await this.table.updatePeriod(row));
      return ok("Period added done successfully", await this.read(id));
    });
  }

  /**
   * The period stays stored, and so does the state by which the doors get their cards back. One that is deleted already keeps
   * the words of whoever was first.
   */
  deletePeriod(
    period: { id: number; deleteDescription?: string },
    opened: Opened = {},
  ): Promise<BasicResponse<undefined>> {
    return this.save("LOCK_MODE_DELETE", async () => {
      const stored = await this.table.table.findById(period.id);
      if (stored && stored.deleteStatus !== DELETED) {
        if (isOutdated(stored, opened)) return outdated();
        unwrap(await this.table.deletePeriod(period));
      }
      return ok("Period delete done successfully");
    });
  }

  /** The one in force, or else the one that comes next. */
  async getNearestPeriod(employeeId: number): Promise<BasicResponse<ShownLockPeriod[]>> {
    return logged("LOCK_MODE_NEAREST_PERIOD", async () => {
      const now = Date.now();
      const periods = unwrap(await this.table.getAllByEmployee(employeeId));
      // They come in the order of their beginnings.
      const nearest = periods.find(({ dateTo }) => dateTo > now);
      return nearest
        ? ok("Get nearest period done successfully", [shown(nearest)])
        : failure("ERROR_NOT_FOUND", "Does not found any nearest period", []);
    });
  }

  getQtyLockModesByEmployee(employeeId: number): Promise<BasicResponse<{ qty: number }>> {
    return logged("LOCK_MODES_QTY", async () => {
      return ok("Get qty periods done successfully", unwrap(await this.table.getQty(employeeId)));
    });
  }

  getLockModesByEmployee(employeeId: number): Promise<BasicResponse<ShownLockPeriod[] | null>> {
    return logged("LOCK_MODES_EMPLOYEE", async () => {
      const periods = await this.periodsOf(employeeId);
      return ok("Get all periods done successfully", periods.length === 0 ? null : periods.map(shown));
    });
  }

  getLockModeById(id: number): Promise<BasicResponse<ShownLockPeriod>> {
    return logged("LOCK_MODE_GET", async () => ok("Get period done successfully", await this.read(id)));
  }

  /** The periods of these people that are in force now. From now on their cards count as taken out of the doors. */
  checkLockModeById(employeeIds: number[]): Promise<BasicResponse<EmployeesLockModeRow[]>> {
    return logged("LOCK_MODE_CHECK_BY_ID", async () => {
      const now = Date.now();
      const periods = unwrap(await this.table.getAllByEmployeesForCheck(employeeIds));
      const inForce = periods.filter((period) => isInForce(period, now));
      if (inForce.length === 0) return failure("ERROR_NOT_FOUND", "Active periods not found");
      for (const period of inForce) await this.mark(period, STATE_TYPE.IN_PROCESS);
      return ok("Find active periods", inForce);
    });
  }

  /**
   * The periods that have taken cards out of the doors and are over, by their time or because an operator says so. Whoever asks
   * every second tells of failures.
   */
  getEnded(): Promise<BasicResponse<EmployeesLockModeRow[]>> {
    return attempt(async () => {
      const now = Date.now();
      const periods = await this.table.table.findAll({ state: STATE_TYPE.IN_PROCESS });
      return ok(
        "Find ended periods",
        periods.filter((period) => !isInForce(period, now)),
      );
    });
  }

  /** The cards are back in the doors, and nothing is left to do for the period. */
  commitRewrite(id: number): Promise<BasicResponse<ShownLockPeriod>> {
    return logged("LOCK_MODE_COMMIT_REWRITE", async () => {
      unwrap(await this.mark(unwrap(await this.table.getById(id)), STATE_TYPE.DISACTIVE));
      return ok("Commit rewrite done successfully", await this.read(id));
    });
  }

  private get table(): Models["EmployeesLockMode"] {
    return this.models.EmployeesLockMode;
  }

  /** These come one after another: each relies on the periods that it has found. */
  private save<T>(step: string, body: () => Promise<BasicResponse<T>>): Promise<BasicResponse<T>> {
    return logged(step, () => this.models.connection.save(body));
  }

  /** Periods that are switched off take part. */
  private async refuseOverlap(
    { id, dateFrom, dateTo }: { id?: number; dateFrom: number; dateTo: number },
    employeeId: number,
    refusal: "LOCK_MODE_ADD_ERROR_TIME_ALREADY_EXISTS" | "LOCK_MODE_UPDATE_ERROR_TIME_ALREADY_EXISTS",
  ): Promise<void> {
    const others = (await this.periodsOf(employeeId)).filter((other) => other.id !== id);
    if (others.some((other) => other.dateFrom <= dateTo && other.dateTo >= dateFrom))
      throw failure(refusal, "Time with a given period already exists");
  }

  private async periodsOf(employeeId: number): Promise<LockPeriod[]> {
    const periods = await this.table.getAllByEmployee(employeeId);
    return periods.status === "ERROR_NOT_FOUND" ? [] : unwrap(periods);
  }

  private async read(id: number): Promise<ShownLockPeriod> {
    return shown(unwrap(await this.table.getById(id)));
  }

  /** Changes nothing that an operator may be editing meanwhile, and so leaves `updatedAt` alone. */
  private async mark(period: EmployeesLockModeRow, state: number): Promise<BasicResponse> {
    const substatus = substatuses[lockPeriodState(period)];
    if (period.state === state && period.substatus === substatus) return ok("Period is marked already");
    const marked = await this.table.updatePeriod({ id: period.id, state, substatus }, { silent: true });
    if (!isOk(marked)) log.outcome("LOCK_MODE_CHECK_UPDATE", marked, "report");
    return marked;
  }
}

/** That somebody has no period is an ordinary outcome. */
async function logged<T>(step: string, body: () => Promise<BasicResponse<T>>): Promise<BasicResponse<T>> {
  const result = await attempt(body);
  if (!isOk(result) && result.status !== "ERROR_NOT_FOUND") log.outcome(step, result, "report");
  return result;
}

/** A period that ends before it begins is refused. */
function enteredSubstatus(period: LockPeriodInput): number {
  if (period.dateFrom > period.dateTo)
    throw failure("ERROR_INVALID_PARAMETER", "Incoming time period is incorrect");
  return substatuses[lockPeriodState(period)];
}

function isInForce(period: EmployeesLockModeRow, now: number): boolean {
  return period.deleteStatus !== DELETED && lockPeriodState(period, now) === "ACTIVE";
}

/** The stored substatus is that of the last change. */
function shown(period: LockPeriod): ShownLockPeriod {
  return { ...period, substatus: lockPeriodState(period) };
}
