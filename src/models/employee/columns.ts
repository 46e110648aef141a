import {
  bigint,
  boolean,
  integer,
  primaryKey,
  type Row,
  real,
  stamps,
  string,
  text,
} from "../database/columns.ts";

export const columns = {
  id: primaryKey(),
  fullName: string({ required: true }),
  shortName: string({ default: "" }),
  /** 0 female, 1 male. */
  sex: integer(),
  birthday: bigint(),
  position: string({ default: "" }),
  /** A guest has the number of the document shown here. */
  personalNumber: string(),
  comment: string(),
  description: text(),
  /** The link of the stored photo. */
  imgDist: string(),
  /** "allow": one access rule for all zones; "entity": one for each; "department": the department's rules. */
  accessTypeSource: string({ required: true }),
  inGroup: boolean({ required: true, default: false }),
  isGuest: boolean({ required: true, default: true }),
  /** 0 off, 1 on, 2 removed. */
  state: integer({ required: true, default: 0 }),
  personalRate: real({ default: 0 }),
  ...stamps,
};

export type Columns = typeof columns;
export type EmployeeRow = Row<Columns>;
