/*
 * Creates EmployeesLockModes where both ReasonsLockModes and Employees stand. Its rows go with
 * their reason as well as with their employee.
 */
import { boolean, integer, primaryKey, reference, stamps, string } from "../models/database/columns.ts";
import { createsTable, optional } from "./changes.ts";

/**
 * Both dates start as plain integers; v_2_2 widens them to BIGINT, except on SQLite.
 */
export const v_1_9 = optional(
  createsTable("EmployeesLockModes", {
    id: primaryKey(),
    dateFrom: integer({ required: true }),
    dateTo: integer({ required: true }),
    status: boolean({ required: true }),
    isIncludeReport: boolean({ required: true, default: false }),
    substatus: integer({ required: true }),
    deleteStatus: integer({ required: true, default: 1 }),
    deleteDescription: string({ required: true, default: "-" }),
    state: integer({ required: true, default: 2 }),
    reasonId: reference("ReasonsLockModes", { required: true, onDelete: "CASCADE" }),
    employeeId: reference("Employees", { required: true, onDelete: "CASCADE" }),
    ...stamps,
  }),
);
