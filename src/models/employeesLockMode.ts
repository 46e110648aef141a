/*
 * Keeps the periods in which an employee's cards are locked and reads them by id, person, time or
 * state. No method here removes a row: deleting sets deleteStatus, and the reads differ in whether
 * they skip such rows. Methods that return a LockPeriod read the reason separately and add its
 * title. findLocked works out from the dates who is to be locked now, while getAll goes by the
 * saved state, which changes only when a caller updates it.
 */
import { Op } from "sequelize";
import { attempt, type BasicResponse, failure, ok } from "../utils/response.ts";
import {
  bigint,
  boolean,
  integer,
  type NewRow,
  primaryKey,
  type Row,
  reference,
  stamps,
  string,
} from "./database/columns.ts";
import { ExchangeableModel, type Maybe, type UpdateResult } from "./database/model.ts";
import { defineTable } from "./database/table.ts";
import type { ReasonsLockModeRow } from "./reasonsLockMode.ts";

/**
 * Periods go when their employee's row is deleted, but a reason can't be deleted while a period
 * names it. That includes deleted periods, since their rows stay.
 */
const columns = {
  id: primaryKey(),
  dateFrom: bigint({ required: true }),
  dateTo: bigint({ required: true }),
  /** Whether the operator has it switched on. */
  status: boolean({ required: true }),
  /** The timesheet shows the days with the reason's abbreviation. */
  isIncludeReport: boolean({ required: true, default: false }),
  /** Where the period stood when it was last saved: 1 active, 2 waiting, 3 completed, 4 switched off. */
  substatus: integer({ required: true }),
  /** 1 in force, 2 deleted. */
  deleteStatus: integer({ required: true, default: 1 }),
  deleteDescription: string({ required: true, default: "-" }),
  /** 1 while the cards are out of the controllers for this period, else 2. */
  state: integer({ required: true, default: 2 }),
  employeeId: reference("Employees", { required: true, onDelete: "CASCADE" }),
  reasonId: reference("ReasonsLockModes", { required: true, onDelete: "NO ACTION" }),
  ...stamps,
};

type Columns = typeof columns;
export type EmployeesLockModeRow = Row<Columns>;

/** A period with the title of its reason. */
export type LockPeriod = EmployeesLockModeRow & { reasonName: string };

export const DELETED = 2;
/**
 * A value of the state column. It has nothing to do with deleteStatus, although both columns use 1
 * and 2.
 */
const IN_PROCESS = 1;
const notDeleted = { [Op.ne]: DELETED };

/** Periods in which an employee's cards open no door. Those that operators delete are kept. */
export class EmployeesLockMode extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("EmployeesLockModes", columns);

  addPeriod(period: Maybe<NewRow<Columns>>): Promise<BasicResponse<LockPeriod>> {
    return attempt(async () => {
      if (!period) return invalidParameters();
      const created = await this.table.insert(this.table.ownFields(period));
      const reason = await this.models.ReasonsLockMode.table.findById(created.reasonId);
      return ok("Period added done succsessfully", withReason(created, reason));
    });
  }

  getById(id: Maybe<number>): Promise<BasicResponse<LockPeriod>> {
    return attempt(async () => {
      if (id == null) return invalidParameters();
      // There is no condition on deleteStatus, so deleted periods are found too.
      const period = await this.table.findById(id);
      if (!period) return failure("ERROR_NOT_FOUND", "Period with incoming id not found");
      const reason = await this.models.ReasonsLockMode.table.findById(period.reasonId);
      return ok("Period added done succsessfully", withReason(period, reason));
    });
  }

  deletePeriod(
    period: Maybe<Pick<EmployeesLockModeRow, "id"> & { deleteDescription?: string }>,
  ): Promise<BasicResponse<UpdateResult>> {
    return attempt(async () => {
      if (!period) return invalidParameters();
      const { id, deleteDescription } = period;
      // Without a deleteDescription the stored text stays as it is. The other fields, state among
      // them, aren't touched either.
      const changed = await this.table.update({ deleteStatus: DELETED, deleteDescription }, { id });
      // The count of changed rows comes in a list: [1] normally, [0] for an unknown id, which is
      // still OK.
      return ok("Period deleted done succsessfully", [changed]);
    });
  }

  updatePeriod(
    period: Maybe<Pick<EmployeesLockModeRow, "id"> & Partial<EmployeesLockModeRow>>,
    options?: { silent: boolean },
  ): Promise<BasicResponse<UpdateResult>> {
    return attempt(async () => {
      if (!period) return invalidParameters();
      // The id in the period chooses the row, and fields that aren't given keep their values. This
      // also works on a deleted period.
      const changed = await this.table.update(this.table.ownFields(period), { id: period.id }, options);
      return ok("Period updated done succsessfully", [changed]);
    });
  }

  getQty(employeeId: Maybe<number>): Promise<BasicResponse<{ qty: number }>> {
    return attempt(async () => {
      if (employeeId == null) return invalidParameters();
      const qty = await this.table.count({ employeeId, deleteStatus: notDeleted });
      return ok("Periods for employee get done successfully", { qty });
    });
  }

  getAllByEmployee(employeeId: Maybe<number>): Promise<BasicResponse<LockPeriod[]>> {
    return attempt(async () => {
      if (employeeId == null) return invalidParameters();
      const where = { employeeId, deleteStatus: notDeleted };
      const periods = await this.table.find({ where, order: [["dateFrom", "ASC"]] });
      // Having no periods is reported as ERROR_NOT_FOUND, so a caller has to tell that status from
      // a real failure. getQty answers OK with 0 in the same case.
      if (periods.length === 0) return failure("ERROR_NOT_FOUND", "Periods for this employee not found");
      // The reasons are read together, not one by one for each period. If one were missing,
      // withReason would throw and the whole list would fail.
      const reasons = await this.models.ReasonsLockMode.table.byId(periods.map(({ reasonId }) => reasonId));
      const records = periods.map((period) => withReason(period, reasons.get(period.reasonId)));
      return ok("Periods for employee get done successfully", records);
    });
  }

  /** Every period of these people: deleted and switched-off ones, too. */
  getAllByEmployeesForCheck(employeeIds: Maybe<number[]>): Promise<BasicResponse<EmployeesLockModeRow[]>> {
    return attempt(async () => {
      // An empty list passes this check and ends as ERROR_NOT_FOUND below.
      if (!employeeIds) return invalidParameters();
      const periods = await this.table.findAll({ employeeId: employeeIds });
      if (periods.length === 0) return failure("ERROR_NOT_FOUND", "Periods for this employee not found");
      return ok("Periods for employee get done successfully", periods);
    });
  }

  /** Finds the people whose cards must open no door at this time. */
  findLocked(now: number): Promise<BasicResponse<number[]>> {
    return attempt(async () => {
      // Both ends belong to the period: with dateFrom 5 and dateTo 6, the employee is locked at 5
      // and at 6, but not at 7. The saved substatus plays no part.
      const inForce = { status: true, deleteStatus: notDeleted, dateFrom: { [Op.lte]: now } };
      const periods = await this.table.findAll(
        { ...inForce, dateTo: { [Op.gte]: now } },
        { columns: ["employeeId"] },
      );
      // Periods of one employee may overlap, so each id is kept once. If nobody is locked the
      // answer is OK with an empty list, which callers can tell from a failed read.
      return ok("Get periods done succsessfully", [...new Set(periods.map(({ employeeId }) => employeeId))]);
    });
  }

  /** The periods for which cards have been taken out of the controllers. */
  getAll(): Promise<BasicResponse<EmployeesLockModeRow[]>> {
    return attempt(async () => {
      // Dates and status aren't checked, so a period that has run out or been switched off is
      // still found while its state is 1.
      const periods = await this.table.findAll({ state: IN_PROCESS, deleteStatus: notDeleted });
      if (periods.length === 0) return failure("ERROR_NOT_FOUND", "PEriods not found");
      return ok("Get periods done succsessfully", periods);
    });
  }
}

function withReason(period: EmployeesLockModeRow, reason?: ReasonsLockModeRow): LockPeriod {
  // The title is a required part of a LockPeriod, so a missing reason is thrown and not papered
  // over. The callers run inside attempt, which turns the error into a response.
  if (!reason) throw new Error(`The lock period ${period.id} has no reason`);
  return { ...period, reasonName: reason.fullTitel };
}

function invalidParameters() {
  return failure("ERROR_INVALID_PARAMETER", "Incomong parametrs is invalid");
}
