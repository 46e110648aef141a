import { integer, primaryKey, type Row, reference, stamps } from "./database/columns.ts";
import { ExchangeableModel } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  /* Times of day. A shift over midnight ends before it starts. */
  dayStartTime: integer({ required: true }),
  dayEndTime: integer({ required: true }),
  lunchStartTime: integer({ required: true }),
  lunchEndTime: integer({ required: true }),
  shortDay: integer({ required: true }),
  shortDayEndTime: integer({ required: true }),
  /* Tolerances in milliseconds. */
  startEarly: integer({ required: true }),
  startLate: integer({ required: true }),
  endEarly: integer({ required: true }),
  endLate: integer({ required: true }),
  outOfOffice: integer({ required: true }),
  departmentId: reference("Departments", { onDelete: "CASCADE" }),
  ...stamps,
};

type Columns = typeof columns;
export type ScheduleRow = Row<Columns>;

/** The working hours of the departments. */
export class Schedule extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("Schedules", columns);
}
