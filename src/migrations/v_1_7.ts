/*
 * Creates ModePeriods, whose rows belong to a controller and go with it. The table is made only
 * where Controllers stands.
 */
import { boolean, integer, primaryKey, reference } from "../models/database/columns.ts";
import { createsTable, optional } from "./changes.ts";

export const v_1_7 = optional(
  createsTable("ModePeriods", {
    id: primaryKey(),
    number: integer(),
    days: integer(),
    from: integer(),
    to: integer(),
    active: boolean(),
    mode: integer(),
    cntrlId: reference("Controllers", { required: true, onDelete: "CASCADE" }),
  }),
);
