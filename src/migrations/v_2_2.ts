import { inOrder, optional, widensColumn } from "./changes.ts";

/** Instants in milliseconds don't fit 32 bits. */
export const v_2_2 = inOrder(
  optional(widensColumn("ControllerEvents", "time", "BIGINT")),
  optional(widensColumn("AccessGateWayEvents", "time", "BIGINT")),
  optional(widensColumn("ControllerMemories", "updateTime", "BIGINT")),
  optional(widensColumn("Employees", "birthday", "BIGINT")),
  optional(widensColumn("EmployeesLockModes", "dateFrom", "BIGINT")),
  optional(widensColumn("EmployeesLockModes", "dateTo", "BIGINT")),
  optional(widensColumn("Users", "lastAuthorization", "BIGINT")),
  optional(widensColumn("Users", "deletedDate", "BIGINT")),
  optional(widensColumn("Entities", "deletedDate", "BIGINT")),
  optional(widensColumn("Identifiers", "validFrom", "BIGINT")),
  optional(widensColumn("Identifiers", "validTo", "BIGINT")),
);
