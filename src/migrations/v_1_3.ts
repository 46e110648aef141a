/*
 * Adds displayFlag to the access events; records stored earlier count as displayed.
 */
import { boolean } from "../models/database/columns.ts";
import { addsColumns, optional } from "./changes.ts";

export const v_1_3 = optional(
  addsColumns("AccessGateWayEvents", { displayFlag: boolean({ required: true, default: true }) }),
);
