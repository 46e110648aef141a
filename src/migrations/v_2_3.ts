/*
 * Widens three columns to TEXT, each optional by itself, so one failure doesn't stop the others.
 */
import { inOrder, optional, widensColumn } from "./changes.ts";

export const v_2_3 = inOrder(
  optional(widensColumn("IdentifierLogs", "patternAssets", "TEXT")),
  optional(widensColumn("EmployeeLogs", "patternAssets", "TEXT")),
  optional(widensColumn("SysLogEvents", "message", "TEXT")),
);
