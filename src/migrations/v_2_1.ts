/*
 * Adds isFlexitime to Departments, false for those that stand already.
 */
import { boolean } from "../models/database/columns.ts";
import { addsColumns, optional } from "./changes.ts";

export const v_2_1 = optional(
  addsColumns("Departments", { isFlexitime: boolean({ required: true, default: false }) }),
);
