import {
  bigint,
  boolean,
  integer,
  primaryKey,
  type Row,
  reference,
  stamps,
  string,
} from "./database/columns.ts";
import { ExchangeableModel } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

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

/** Periods in which an employee's cards open no door. */
export class EmployeesLockMode extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("EmployeesLockModes", columns);
}
