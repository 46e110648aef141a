/*
 * Creates ReasonsLockModes, which has to stand before v_1_9 makes the table that refers to it.
 */
import { primaryKey, stamps, string } from "../models/database/columns.ts";
import { createsTable, optional } from "./changes.ts";

export const v_1_8 = optional(
  createsTable("ReasonsLockModes", {
    id: primaryKey(),
    fullTitel: string({ required: true }),
    abbreviation: string({ required: true }),
    ...stamps,
  }),
);
