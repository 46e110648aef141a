import { attempt, type BasicResponse, ok } from "../utils/response.ts";
import { bigint, boolean, primaryKey, type Row, real, reference } from "./database/columns.ts";
import { errorFromModel, Model } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  controllerId: reference("Controllers", { required: true, onDelete: "CASCADE" }),
  /* All three are seconds. */
  lockOpenTime: real({ required: true }),
  waitForOpenTime: real({ required: true }),
  waitForLoseTime: real({ required: true }),
  /** The instant at which a device told or took them. */
  readAt: bigint({ required: true }),
  /** The device that has come to the door has yet to take them. */
  isOwed: boolean({ required: true, default: false }),
};

type Columns = typeof columns;
export type StoredLockTimes = Omit<Row<Columns>, "id" | "controllerId">;
export type KeptLockTimes = Omit<StoredLockTimes, "isOwed">;

/** The lock times of the doors as they were last read or set. A device that has died can't be asked for them any more. */
export class LockTime extends Model<Columns> {
  static readonly definition = defineTable("LockTimes", columns);

  keep(controllerId: number, times: StoredLockTimes): Promise<BasicResponse<undefined>> {
    return this.inTurn(controllerId, () =>
      attempt(async () => {
        const changed = await this.table.update(times, { controllerId });
        if (!changed) await this.table.insert({ ...times, controllerId });
        return ok("OK");
      }, errorFromModel),
    );
  }
}
