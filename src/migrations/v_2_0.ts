/*
 * Adds a title and a flag for each of the two sides of a pass point; the flags start as false.
 */
import { boolean, string } from "../models/database/columns.ts";
import { addsColumns, optional } from "./changes.ts";

export const v_2_0 = optional(
  addsColumns("PassPoints", {
    isActiveInsTitle: boolean({ required: true, default: false }),
    isActiveOutTitle: boolean({ required: true, default: false }),
    insZoneTitle: string(),
    outZoneTitle: string(),
  }),
);
