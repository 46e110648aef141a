import { integer, primaryKey, type Row, reference } from "./database/columns.ts";
import { Model } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  controllerId: reference("Controllers", { required: true, onDelete: "CASCADE" }),
  /** Why the controller has gone into evacuation or left it. */
  reason: integer({ required: true }),
  /** Up to this place of its ring a read-back that is under way brings old records. */
  pastEnd: integer(),
};

export type FireReportRow = Row<typeof columns>;

/**
 * What each controller has told last of a fire. Its stored events can't answer that alone: a read-back adds old ones behind
 * the newest.
 */
export class FireReport extends Model<typeof columns> {
  static readonly definition = defineTable("FireReports", columns);

  /** Belongs into the transaction that stores the events. */
  async replace(controllerId: number, reason: number, pastEnd: number | undefined): Promise<void> {
    await this.table.delete({ controllerId });
    await this.table.insert({ controllerId, reason, pastEnd });
  }
}
