/*
 * Writes the sheets of a report into a dated workbook in the reports folder and answers its path.
 * The folder has to be there before the file is written, and a failure to create it is thrown.
 */
import type { FileHandle } from "node:fs/promises";
import { join } from "node:path";
import { writeDatedFile } from "../../utils/datedFile.ts";
import { linkFolderCreate } from "../../utils/fileSystem.ts";
import { unwrap } from "../../utils/response.ts";
import { runtimeDir } from "../../utils/runtimeDir.ts";
import { type Sheet, writeWorkbook } from "../../utils/workbook.ts";

const AUTHOR = "Vemo";

/** The folder of the workbooks, and its link below the data directory. */
export function reportFolder(): { path: string; link: string } {
  const { link } = unwrap(linkFolderCreate(["uploads", "reports"]));
  return { path: join(runtimeDir(), link), link };
}

/** Answers the path of the new workbook, below the data directory. */
export async function writeReport(
  kind: "timesheet" | "movements" | "traffic",
  sheets: Iterable<Sheet>,
  signal?: AbortSignal,
): Promise<string> {
  // One instant serves both the properties and the file name, so they agree even if midnight
  // passes during the writing.
  const now = new Date();
  const { path, link } = reportFolder();
  // Midnight of the local day: the workbook's created and lastPrinted carry no time of day, while
  // modified keeps the exact moment.
  const today = new Date(now.getFullYear(), now.getMonth(), now.getDate());
  const properties = {
    creator: AUTHOR,
    lastModifiedBy: AUTHOR,
    created: today,
    lastPrinted: today,
    modified: now,
  };
  const write = (file: FileHandle) => writeWorkbook(file.createWriteStream(), properties, sheets, { signal });
  return `.${link}/${await writeDatedFile(path, `reports-${kind}-`, ".xlsx", write, now)}`;
}
