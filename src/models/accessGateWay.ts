import { bigint, boolean, integer, primaryKey, type Row, reference, stamps } from "./database/columns.ts";
import { ExchangeableModel } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  /** The card read as one hexadecimal number, 0 for none. */
  number: bigint({ required: true }),
  /** 0: the zone was entered; 1: it was left. */
  direction: integer({ required: true }),
  /** A number of `EventType`. */
  type: integer({ required: true }),
  /** The site's wall clock, written as if it were UTC. */
  time: bigint(),
  /** Of the two records of a passage between two zones, the journal shows one. */
  displayFlag: boolean({ required: true, default: true }),
  cntrlId: reference("Controllers"),
  employeeId: reference("Employees"),
  passPointId: reference("PassPoints"),
  entityId: reference("Entities"),
  identId: reference("Identifiers"),
  utcTimeZoneId: reference("utcTimeZones"),
  ...stamps,
};

type Columns = typeof columns;
export type AccessGateWayEventRow = Row<Columns>;

/** Who passed which door: one record for each zone that was entered or left. */
export class AccessGateWayEvent extends ExchangeableModel<Columns> {
  static readonly definition = defineTable(
    "AccessGateWayEvents",
    columns,
    { name: "AccessGateWayEvent_time_displayFlag", fields: ["time", "displayFlag"] },
    ["cntrlId", "time"],
    ["employeeId", "time"],
    ["passPointId", "time"],
  );
}
