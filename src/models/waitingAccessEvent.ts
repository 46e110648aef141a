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
}
