import { bigint, integer, primaryKey, type Row, reference, stamps, string } from "./database/columns.ts";
import { ExchangeableModel } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

/** Zero is a value: of a type, a direction, a cell. */
function ifEmpty(name: string) {
  return (value: unknown) => (value === "" || value === null ? `'${name}' is null or empty` : undefined);
}

function ifNegative(name: string) {
  return (value: unknown) => (value === "" || Number(value) < 0 ? `'${name}' is null or empty` : undefined);
}

const columns = {
  id: primaryKey(),
  /** The card in 12 upper-case hexadecimal digits, zeros for none. */
  code: string({ required: true, refuse: ifEmpty("code") }),
  /** The cell of the journal, 255 for none. */
  addrInBank: integer({ required: true, refuse: ifEmpty("addrInBank") }),
  /** The name of the event type and its number. */
  type: string({ required: true, refuse: ifEmpty("type") }),
  type_num: integer({ required: true, refuse: ifEmpty("type_num") }),
  flags: integer(),
  /** The site's wall clock, written as if it were UTC. */
  time: bigint({ required: true, refuse: ifEmpty("time") }),
  /** 0 inside, 1 outside. */
  direction: integer({ refuse: ifNegative("direction") }),
  gmtOffsetId: integer({ refuse: ifNegative("gmtOffset") }),
  controller_id: reference("Controllers", { required: true, onDelete: "CASCADE" }),
  utcTimeZoneId: reference("utcTimeZones"),
  ...stamps,
};

type Columns = typeof columns;
export type ControllerEventRow = Row<Columns>;

/** The journals of the controllers, as they were read. */
export class ControllerEvent extends ExchangeableModel<Columns> {
  static readonly definition = defineTable(
    "ControllerEvents",
    columns,
    ["controller_id", "time"],
    ["controller_id", "id"],
  );
}
