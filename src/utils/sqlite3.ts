import * as driver from "sqlite3";

export type { Database } from "sqlite3";

/** The driver for SQLite. It is the default export of its package, of which the types of the package know nothing. */
export const sqlite3 = (driver as unknown as { default: typeof driver }).default;
