/*
 * Adds usbSerial to Converters, null by default; a failure isn't caught.
 */
import { string } from "../models/database/columns.ts";
import { addsColumns } from "./changes.ts";

export const v_2_6 = addsColumns("Converters", { usbSerial: string({ default: null }) });
