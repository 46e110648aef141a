/*
 * Adds authKey to Converters, with null as its default.
 */
import { string } from "../models/database/columns.ts";
import { addsColumns, optional } from "./changes.ts";

export const v_1_1 = optional(addsColumns("Converters", { authKey: string({ default: null }) }));
