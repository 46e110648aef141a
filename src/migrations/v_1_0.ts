/*
 * Creates the table for the schema version, "base" unless another is given.
 */
import { primaryKey, string } from "../models/database/columns.ts";
import { createsTable, optional } from "./changes.ts";

export const v_1_0 = optional(
  createsTable("Versions", {
    id: primaryKey(),
    version: string({ required: true, default: "base" }),
  }),
);
