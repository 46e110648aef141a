import {
  bigint,
  boolean,
  integer,
  primaryKey,
  type Row,
  reference,
  stamps,
  string,
} from "./database/columns.ts";
import { ExchangeableModel } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  /** In upper-case hexadecimal digits: 12 of them, but older rows can have 6. */
  number: string({ required: true }),
  pinCode: integer(),
  /** The number of one flag of `IdentifierModeFlags`. */
  modeType: integer(),
  /** Of the number, in bytes. */
  length: integer(),
  validFrom: bigint(),
  validTo: bigint(),
  /** 0 switched off, 1 switched on, 2 removed. */
  active: integer(),
  accessTypeSource: string(),
  isGuest: boolean({ required: true, default: false }),
  /** A guest's card that is switched off when its holder leaves. */
  isActiveInTheZone: boolean({ default: false }),
  employeeId: reference("Employees", { onDelete: "CASCADE" }),
  identifierTypeId: reference("IdentifierTypes", { default: 2 }),
  ...stamps,
};

type Columns = typeof columns;
export type IdentifierRow = Row<Columns>;

/** The cards and other keys that controllers recognise. */
export class Identifier extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("Identifiers", columns, ["number"]);
}
