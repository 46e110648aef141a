import { existsSync, mkdirSync } from "node:fs";
import { readdir, rename, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { Log } from "../../utils/logger.ts";
import { runtimeDir } from "../../utils/runtimeDir.ts";

const log = new Log("BACKUP_CORE", undefined);

/** A copy that isn't complete has a name that begins so, and so have the files that the driver keeps beside it. */
const UNFINISHED = "unfinished-";

export interface BackupFile {
  /** Its place in the order of the names. */
  id: number;
  file: string;
  stats: { birthtimeMs: number; birthtime: string; size: number };
}

export function backupFolder(): string {
  return join(runtimeDir(), "backups");
}

/**
 * Makes the folder and those above it, as far as they are missing, and answers their names. Copies hold password hashes
 * and everybody's cards, so only its owner may look into it.
 */
export function prepareFolder(): string[] {
  const missing: string[] = [];
  for (let path = backupFolder(); !existsSync(path); path = dirname(path)) missing.unshift(path);
  if (missing.length > 0) log.warn(`Ceate backups dir [${backupFolder()}]`);
  for (const path of missing) mkdirSync(path, { mode: 0o700 });
  return missing.map((path) => basename(path));
}

/** Has the copy made under another name, so that nobody takes half of one for a backup. */
export async function addBackup(name: string, make: (path: string) => Promise<void>): Promise<void> {
  const unfinished = join(backupFolder(), UNFINISHED + name);
  await make(unfinished);
  await rename(unfinished, join(backupFolder(), name));
}

/** What failed runs leave, or the end of the process. */
export async function removeUnfinished(): Promise<void> {
  for (const name of await entries())
    if (name.startsWith(UNFINISHED)) await rm(join(backupFolder(), name), { recursive: true, force: true });
}

/** The newest first: their names tell the time. */
export async function listBackups(
  offset: number,
  limit: number,
): Promise<{ total: number; files: BackupFile[] }> {
  const names = (await entries()).filter((name) => !name.startsWith(UNFINISHED)).sort();
  const page = names.map((file, id) => ({ id, file })).toReversed();
  const files = page.slice(offset, offset + limit).map(async ({ id, file }) => {
    const { birthtimeMs, birthtime, size } = await stat(join(backupFolder(), file));
    return { id, file, stats: { birthtimeMs, birthtime: birthtime.toISOString(), size } };
  });
  return { total: names.length, files: await Promise.all(files) };
}

/** The path of a copy that a request names. Nothing else on the disk is anybody's business. */
export async function findBackup(name: string): Promise<string | undefined> {
  const names = await entries();
  if (!names.includes(name) || name.startsWith(UNFINISHED)) return undefined;
  const path = join(backupFolder(), name);
  return (await stat(path)).isFile() ? path : undefined;
}

async function entries(): Promise<string[]> {
  return existsSync(backupFolder()) ? readdir(backupFolder()) : [];
}
