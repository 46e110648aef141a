import { existsSync, readdirSync, rmSync } from "node:fs";
import { type FileHandle, open, rename, rm } from "node:fs/promises";
import { join } from "node:path";

/** Ends the name of a file until it is complete: a power cut leaves one that nobody takes for the whole. */
const UNFINISHED = ".unfinished";

/** The folders that this process has written into. */
const known = new Set<string>();

/**
 * Makes a file that is named after the time, or the next millisecond that no other file has, and answers its name.
 * Nothing stays of a file that can't be finished.
 */
export async function writeDatedFile(
  folder: string,
  start: string,
  ending: string,
  write: (file: FileHandle) => Promise<unknown>,
  time = new Date(),
): Promise<string> {
  if (!known.has(folder)) removeUnfinished(folder);
  const { name, file } = await create(folder, start, ending, time);
  const path = join(folder, name);
  try {
    await write(file);
    await file.close();
    await rename(path + UNFINISHED, path);
    return name;
  } catch (error) {
    await file.close().catch(() => {});
    await rm(path + UNFINISHED, { force: true });
    throw error;
  }
}

/** What the end of the last process has left can be as large as the whole. */
function removeUnfinished(folder: string): void {
  known.add(folder);
  for (const name of readdirSync(folder))
    if (name.endsWith(UNFINISHED)) rmSync(join(folder, name), { force: true });
}

async function create(
  folder: string,
  start: string,
  ending: string,
  time: Date,
): Promise<{ name: string; file: FileHandle }> {
  const two = (part: number) => String(part).padStart(2, "0");
  const date = [time.getFullYear(), two(time.getMonth() + 1), two(time.getDate())];
  const clock = [time.getHours(), time.getMinutes(), time.getSeconds(), time.getMilliseconds()];
  const name = `${start}${[...date, ...clock].join("-")}${ending}`;
  const path = join(folder, name);
  try {
    const file = await open(path + UNFINISHED, "wx");
    if (!existsSync(path)) return { name, file };
    await file.close();
    await rm(path + UNFINISHED);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
  }
  return create(folder, start, ending, new Date(time.getTime() + 1));
}
