import { type FileHandle, open, rm } from "node:fs/promises";
import { join } from "node:path";
import { linkFolderCreate } from "../../utils/fileSystem.ts";
import { unwrap } from "../../utils/response.ts";
import { runtimeDir } from "../../utils/runtimeDir.ts";
import { type Sheet, writeWorkbook } from "../../utils/workbook.ts";

const AUTHOR = "Vemo";

/** Answers the path of the new workbook, below the data directory. */
export async function writeReport(
  kind: "timesheet" | "movements" | "traffic",
  sheets: Iterable<Sheet>,
): Promise<string> {
  const now = new Date();
  const { link } = unwrap(linkFolderCreate(["uploads", "reports"]));
  const { path, file } = await createFile(`.${link}/reports-${kind}`, now);
  const today = new Date(now.getFullYear(), now.getMonth(), now.getDate());
  const author = { creator: AUTHOR, lastModifiedBy: AUTHOR };
  try {
    const dates = { created: today, lastPrinted: today, modified: now };
    await writeWorkbook(file.createWriteStream(), { ...author, ...dates }, sheets);
    return path;
  } catch (error) {
    await rm(join(runtimeDir(), path), { force: true });
    throw error;
  }
}

/** Named after the first millisecond that no other workbook has. */
async function createFile(start: string, time: Date): Promise<{ path: string; file: FileHandle }> {
  const two = (part: number) => String(part).padStart(2, "0");
  const date = [time.getFullYear(), two(time.getMonth() + 1), two(time.getDate())];
  const clock = [time.getHours(), time.getMinutes(), time.getSeconds(), time.getMilliseconds()];
  const path = `${[start, ...date, ...clock].join("-")}.xlsx`;
  try {
    return { path, file: await open(join(runtimeDir(), path), "wx") };
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    return createFile(start, new Date(time.getTime() + 1));
  }
}
