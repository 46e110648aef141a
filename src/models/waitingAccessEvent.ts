import { json, primaryKey } from "./database/columns.ts";
import { ExchangeableModel } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  /** The access gateway gives it, in the order in which the events came. */
  id: primaryKey(),
  event: json<object>()({ required: true }),
};

/** What the controllers have told and the access journal doesn't have yet. It outlives the end of the server. */
export class WaitingAccessEvent extends ExchangeableModel<typeof columns> {
  static readonly definition = defineTable("WaitingAccessEvents", columns);

  /** What a controller has told before it was replaced happened at the door of its successor. */
  async handOver(cntrlId: number, successorId: number): Promise<void> {
    for (const { id, event } of await this.table.findAll())
      if ((event as { cntrlId?: number }).cntrlId === cntrlId)
        await this.table.update({ event: { ...event, cntrlId: successorId } }, { id });
  }
}
