import { primaryKey, type Row, reference, stamps } from "./database/columns.ts";
import { ExchangeableModel } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  employeeId: reference("Employees", { onDelete: "CASCADE" }),
  departmentsId: reference("Departments", { onDelete: "CASCADE" }),
  ...stamps,
};

type Columns = typeof columns;
export type DepartmentsHasEmployeeRow = Row<Columns>;

/** Who belongs to which department. */
export class DepartmentsHasEmployee extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("DepartmentsHasEmployees", columns);
}
