/*
 * Stores the times of day and the tolerances that make up the working hours of a department. The
 * constant `hours` is the one list of these fields: the columns, the type `WorkingHours` and the
 * filter `hoursOf` all follow from it, so a field added there reaches the table and both writing
 * methods. Schedules are read and changed by department, but deleted by their own id.
 */
import { attempt, type BasicResponse, failure, ok } from "../utils/response.ts";
import { integer, primaryKey, type Row, reference, stamps } from "./database/columns.ts";
import { ExchangeableModel, type Maybe, type UpdateResult, wrongIncomingData } from "./database/model.ts";
import { reduceModelResponse } from "./database/reduceModelResponse.ts";
import { defineTable } from "./database/table.ts";

const hours = {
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
};

/**
 * The reference cascades, so a department that is deleted from its table takes its schedules
 * along.
 */
const columns = {
  id: primaryKey(),
  ...hours,
  departmentId: reference("Departments", { onDelete: "CASCADE" }),
  ...stamps,
};

type Columns = typeof columns;
export type ScheduleRow = Row<Columns>;

export type WorkingHours = Pick<ScheduleRow, keyof typeof hours>;

/** The working hours of the departments. Where one has several rows, the first counts. */
export class Schedule extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("Schedules", columns);

  createSchedule(
    hours: Maybe<WorkingHours>,
    departmentId: Maybe<number>,
  ): Promise<BasicResponse<ScheduleRow>> {
    return attempt(async () => {
      if (!hours || departmentId == null) return wrongIncomingData(hours, departmentId);
      const created = await this.table.insert({ ...hoursOf(hours), departmentId });
      return ok("Create schedule done successfully", created);
    }, reduceModelResponse);
  }

  deleteSchedule(id: Maybe<number>): Promise<BasicResponse<number>> {
    return attempt(async () => {
      if (id == null) return wrongIncomingData(id);
      // The answer is the number of deleted rows. An id that no row has gives OK with 0, not a
      // failure.
      return ok("Delete schedule done successfuly.", await this.table.delete({ id }));
    }, reduceModelResponse);
  }

  getSheduleByDepId(departmentId: Maybe<number>): Promise<BasicResponse<ScheduleRow>> {
    return attempt(async () => {
      if (departmentId == null)
        return failure("ERROR_INVALID_PARAMETER", "Wrong incoming data. Department id should be a number.", [
          departmentId,
        ]);
      const schedule = await this.table.findOne({ departmentId });
      // Unlike a missing id, which is answered directly above, a missing schedule is thrown and
      // goes the way of unexpected errors.
      if (!schedule) throw new Error(`The department ${departmentId} has no schedule`);
      return ok("Get schedule done successfuly.", schedule);
    }, reduceModelResponse);
  }

  changeData(hours: Maybe<WorkingHours>, departmentId: Maybe<number>): Promise<BasicResponse<UpdateResult>> {
    return attempt(async () => {
      if (!hours || departmentId == null) return wrongIncomingData(hours, departmentId);
      // The condition is the department, so if it has several rows, all of them get the new hours,
      // not just the one that is read.
      const changed = await this.table.update(hoursOf(hours), { departmentId });
      return changed
        ? ok("Update schedule done successfully", [changed])
        : failure("ERROR", "Update schedule done with errors", [changed]);
    }, reduceModelResponse);
  }
}

/** A missing time becomes null, which the table refuses. */
function hoursOf(record: WorkingHours): WorkingHours {
  // This is the constant of the module. In `createSchedule` and `changeData` a parameter of the
  // same name hides it.
  const names = Object.keys(hours) as (keyof WorkingHours)[];
  // `??` replaces only undefined and null, so a 0 is kept. From { id: 7, dayStartTime: 0 } come
  // dayStartTime 0 and null for the other hours, while the id is dropped.
  return Object.fromEntries(names.map((name) => [name, record[name] ?? null])) as WorkingHours;
}
