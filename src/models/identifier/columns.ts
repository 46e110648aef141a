import {
  bigint,
  boolean,
  integer,
  primaryKey,
  type Row,
  reference,
  stamps,
  string,
} from "../database/columns.ts";

export const columns = {
  id: primaryKey(),
  /** It has 12 upper-case hexadecimal digits, but older rows can have 6. */
  number: string({ required: true }),
  pinCode: integer(),
  /** The number of one flag of `IdentifierModeFlags`. */
  modeType: integer(),
  /** The length of the number in bytes. */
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

export type Columns = typeof columns;
export type IdentifierRow = Row<Columns>;
