/*
 * Adds activeGeneralTime to Controllers; being required, it needs its default for standing rows.
 */
import { boolean } from "../models/database/columns.ts";
import { addsColumns, optional } from "./changes.ts";

export const v_1_2 = optional(
  addsColumns("Controllers", { activeGeneralTime: boolean({ required: true, default: true }) }),
);
