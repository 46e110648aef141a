import { join } from "node:path";
import sqlite3 from "sqlite3";

/** Held until the process ends: the lock goes with the open file. */
let lock: sqlite3.Database | undefined;

/**
 * Answers false when another process holds the directory. The lock is the one of a database file, because the operating
 * system releases it however the process ends.
 */
export function lockDirectory(directory: string): Promise<boolean> {
  return new Promise((resolve) => {
    lock = new sqlite3.Database(join(directory, "server.lock"));
    // Where nothing can be written the server says so elsewhere.
    lock.on("error", () => resolve(true));
    lock.exec("PRAGMA journal_mode = OFF; BEGIN EXCLUSIVE", (error) => {
      resolve((error as { code?: string } | null)?.code !== "SQLITE_BUSY");
    });
  });
}
