import { type FileHandle, open } from "node:fs/promises";
import { join } from "node:path";

/** Makes a file that is named after the time, or the next millisecond that no other file has. */
export async function createDatedFile(
  folder: string,
  start: string,
  ending: string,
  time = new Date(),
): Promise<{ name: string; file: FileHandle }> {
  const two = (part: number) => String(part).padStart(2, "0");
  const date = [time.getFullYear(), two(time.getMonth() + 1), two(time.getDate())];
  const clock = [time.getHours(), time.getMinutes(), time.getSeconds(), time.getMilliseconds()];
  const name = `${start}${[...date, ...clock].join("-")}${ending}`;
  try {
    return { name, file: await open(join(folder, name), "wx") };
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    return createDatedFile(folder, start, ending, new Date(time.getTime() + 1));
  }
}
