import { chmodSync, readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import type { Log } from "../utils/logger.ts";

/** What the server keeps in its data directory. */
const ours = ["backups", "config.json", "db", "export", "import", "lang", "logs", "server.lock", "uploads"];

/**
 * Keeps other accounts of the computer out, of what is there and of what comes. The program itself can lie in the same
 * directory, which then stays open.
 */
export function protectData(directory: string, log: Log): void {
  process.umask(0o077);
  try {
    const entries = readdirSync(directory, { withFileTypes: true });
    const kept = entries.filter(({ name }) => ours.includes(name));
    if (kept.length === entries.length) closeToOthers(directory);
    // What lies elsewhere may have other uses.
    for (const entry of kept) if (!entry.isSymbolicLink()) closeToOthers(join(directory, entry.name));
  } catch (error) {
    log.warn(`The data directory can't be protected: ${(error as Error).message}`);
  }
}

function closeToOthers(path: string): void {
  chmodSync(path, statSync(path).mode & 0o700);
}
