import { primaryKey, type Row, stamps, string, text } from "./database/columns.ts";
import { ExchangeableModel } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  countryCode: string(),
  countryName: string(),
  zoneName: text(),
  /** Seconds as decimal text, east of UTC positive. */
  gmtOffset: string(),
  ...stamps,
};

type Columns = typeof columns;
export type UtcTimeZoneRow = Row<Columns>;

/** The offsets from UTC that a controller's clock can have. */
export class utcTimeZone extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("utcTimeZones", columns);
}
