import { join } from "node:path";
import { runtimeDir } from "../utils/runtimeDir.ts";
import { type Database, sqlite3 } from "../utils/sqlite3.ts";

/** The open file, which is held until the process ends, since the lock goes with it. */
let file: Database | undefined;
let isOurs: Promise<boolean> | undefined;

/**
 * Answers false when another process holds the data directory. The lock is the one of a database file, because the
 * operating system releases it however the process ends. The desktop shell takes it before it loads the server.
 */
export function lockDataDirectory(): Promise<boolean> {
  isOurs ??= new Promise((resolve) => {
    file = new sqlite3.Database(join(runtimeDir(), "server.lock"));
    // Where nothing can be written the server says so elsewhere.
    file.on("error", () => resolve(true));
    file.exec("PRAGMA journal_mode = OFF; BEGIN EXCLUSIVE", (error) => {
      resolve((error as { code?: string } | null)?.code !== "SQLITE_BUSY");
    });
  });
  return isOurs;
}
