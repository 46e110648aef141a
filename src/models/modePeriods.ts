/*
 * Stores the mode periods of a controller and reads them back without their row ids and controller
 * ids. A write takes its turn for the controller and checks its input. It then inserts the whole
 * list if the controller has no rows yet, or else updates row by row in one transaction. Reads
 * take no turn. Thrown errors go through `errorFromModel`, so callers look at the status of the
 * answer.
 */
import { attempt, type BasicResponse, failure, ok } from "../utils/response.ts";
import { boolean, integer, primaryKey, type Row, reference } from "./database/columns.ts";
import { ExchangeableModel, errorFromModel, type Maybe } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  /** Its number within its controller: 1 or 2. */
  number: integer(),
  /** Bit 0 Monday to bit 6 Sunday. */
  days: integer(),
  /** Times of day. */
  from: integer(),
  to: integer(),
  active: boolean(),
  /** A code of `ControllerMode`. */
  mode: integer(),
  cntrlId: reference("Controllers", { required: true, onDelete: "CASCADE" }),
};

type Columns = typeof columns;
type ModePeriodsRow = Row<Columns>;
export type ModePeriod = Omit<ModePeriodsRow, "id" | "cntrlId">;

/** The times of day at which controllers switch their modes. */
export class ModePeriods extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("ModePeriods", columns);

  /** The first list is stored as it is. Later ones change the stored periods that have the same numbers. */
  createUpdate(
    controllerId: Maybe<number>,
    periods: Maybe<Partial<ModePeriod>[]>,
  ): Promise<BasicResponse<ModePeriodsRow[] | undefined>> {
    // The look for stored rows and the insert that depends on it belong in one turn. Otherwise two
    // first lists for one controller could both find nothing and both be inserted.
    return this.inTurn(controllerId, () =>
      attempt<ModePeriodsRow[] | undefined>(async () => {
        if (controllerId == null || !periods)
          return failure("ERROR_INVALID_DATA", "Incoming data is invalid");
        if (periods.length === 0) return failure("ERROR", "An error occurred while write to db");
        const done = "Write to db done successfully";
        // The controller id comes last in the spread, so it wins over a `cntrlId` that arrives
        // with a period.
        const own = periods.map((period) => ({ ...this.table.ownFields(period), cntrlId: controllerId }));
        if (!(await this.table.findOne({ cntrlId: controllerId })))
          return ok(done, await this.table.insertAll(own));
        await this.table.connection.transaction(async () => {
          // An update that matches no row is passed over, so the answer is still OK. Unlike the
          // first write, it carries no rows.
          for (const period of own)
            await this.table.update(period, { cntrlId: controllerId, number: period.number ?? null });
        });
        return ok(done);
      }, errorFromModel),
    );
  }

  getById(controllerId: Maybe<number>): Promise<BasicResponse<ModePeriod[]>> {
    return attempt(async () => {
      if (controllerId == null) return failure("ERROR_INVALID_DATA", "Incoming data is invalid");
      const periods = await this.table.find({ where: { cntrlId: controllerId } });
      if (periods.length === 0)
        return failure("ERROR_NOT_FOUND", `Periods for controller id [${controllerId}] not found`);
      return ok(
        "Get modes periods done successfully",
        periods.map(({ id, cntrlId, ...period }) => period),
      );
    }, errorFromModel);
  }
}
