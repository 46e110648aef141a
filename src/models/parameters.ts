import { integer, primaryKey, type Row, reference, stamps, string } from "./database/columns.ts";
import { ExchangeableModel } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  /** Whether the time in the zone is work: "yes", "no" or "department". */
  isWorkZone: string(),
  /** Of a "schedule" rule: bit n stands for the zone's period at position n, by id. */
  activePeriodMask: integer(),
  /** "ever", "never", "schedule" or "department". */
  accessTypeSource: string(),
  employeeId: reference("Employees", { onDelete: "CASCADE" }),
  departmentId: reference("Departments", { onDelete: "CASCADE" }),
  /** Null for a rule that holds in every zone. */
  entityId: reference("Entities", { onDelete: "CASCADE" }),
  ...stamps,
};

type Columns = typeof columns;
export type ParameterRow = Row<Columns>;

/** Access rules, each of one employee or one department. */
export class Parameter extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("Parameters", columns);
}
