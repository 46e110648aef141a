/*
 * Adds readEventPointer to Controllers, null by default; a failure isn't caught.
 */
import { integer } from "../models/database/columns.ts";
import { addsColumns } from "./changes.ts";

export const v_2_5 = addsColumns("Controllers", { readEventPointer: integer({ default: null }) });
