import { type FileHandle, open, rm } from "node:fs/promises";
import { join } from "node:path";

/**
 * Makes a file that is named after the time, or the next millisecond that no other file has, and answers its name.
 * Nothing stays of one that can't be finished.
 */
export async function writeDatedFile(
  folder: string,
  start: string,
  ending: string,
  write: (file: FileHandle) => Promise<unknown>,
  time = new Date(),
): Promise<string> {
  const { name, file } = await create(folder, start, ending, time);
  try {
    await write(file);
    await file.close();
    return name;
  } catch (error) {
    await file.close().catch(() => {});
    await rm(join(folder, name), { force: true });
    throw error;
  }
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
  try {
    return { name, file: await open(join(folder, name), "wx") };
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    return create(folder, start, ending, new Date(time.getTime() + 1));
  }
}
