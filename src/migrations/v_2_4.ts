/*
 * Widens the value of SystemSettings to TEXT; a failure isn't caught here.
 */
import { widensColumn } from "./changes.ts";

export const v_2_4 = widensColumn("SystemSettings", "value", "TEXT");
