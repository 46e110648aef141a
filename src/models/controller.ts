import { boolean, integer, primaryKey, type Row, reference, stamps, string } from "./database/columns.ts";
import { ExchangeableModel } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

function ifEmpty(name: string) {
  return (value: unknown) => (value ? undefined : `'${name}' is null or empty`);
}

const columns = {
  id: primaryKey(),
  idOnBus: integer({ required: true, refuse: ifEmpty("idOnBus") }),
  type: string({ required: true, refuse: ifEmpty("type") }),
  name: string(),
  desc: string(),
  /** "ACTIVE" or "DISACTIVE". */
  state: string(),
  /** Entry and exit are swapped. */
  inverseDirection: boolean({ required: true }),
  serial: string({ unique: true, refuse: ifEmpty("serial") }),
  /* Door times in seconds. */
  lockOpenTime: integer({ default: 4 }),
  waitForOpenTime: integer({ default: 4 }),
  waitForLoseTime: integer({ default: 4 }),
  fireMode: integer({ default: 0 }),
  securMode: integer({ default: 0 }),
  /** A code of `ControllerMode`. */
  blockMode: integer({ default: 0 }),
  utcTimeZoneId: integer({ default: 0 }),
  /** The card memory is waiting to be cleared. */
  clearMemory: boolean({ required: true, default: false }),
  /** The clock follows the site's time zone, not the controller's own. */
  activeGeneralTime: boolean({ required: true, default: true }),
  /** Where the next read of the event journal begins; null before the first. */
  readEventPointer: integer(),
  converterId: reference("Converters", { required: true, onDelete: "CASCADE" }),
  /** The access zone that the controller serves. */
  entityId: reference("Entities"),
  ...stamps,
};

type Columns = typeof columns;
export type ControllerRow = Row<Columns>;

/** The door controllers. */
export class Controller extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("Controllers", columns);

  /** Databases that an older version migrated refuse to delete controllers that have mode periods. */
  protected override deleteAll(): Promise<number> {
    return this.table.connection.transaction(async () => {
      await this.models.ModePeriods.table.delete();
      return super.deleteAll();
    });
  }
}
