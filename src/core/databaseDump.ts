import { mkdirSync } from "node:fs";
import type { FileHandle } from "node:fs/promises";
import { join } from "node:path";
import { setImmediate as nextRound } from "node:timers/promises";
import type { Models } from "../models/registry.ts";
import { writeDatedFile } from "../utils/datedFile.ts";
import { runtimeDir } from "../utils/runtimeDir.ts";
import { unhurried } from "../utils/unhurried.ts";
import { modelOf, tableImport } from "./exchange/tables.ts";
import { Refusal } from "./outcome.ts";

/** The folder for everything that leaves the system as a file. Only its owner may look into it. */
export function exportFolder(): string {
  const folder = join(runtimeDir(), "export");
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
}

/** Writes everything that moves with a site into a new file, and answers its name. */
export async function dumpDatabase(models: Models): Promise<string> {
  try {
    return await writeDatedFile(exportFolder(), "", ".json", (file) =>
      // A card that is added between two tables would make a file that can't be loaded.
      models.connection.snapshot(() => writeTables(models, file)),
    );
  } catch (error) {
    const isOfFile = (error as NodeJS.ErrnoException).syscall !== undefined;
    throw isOfFile ? new Refusal({ key: "EXPORT_DATA_ERROR", details: ` ERROR: [${error}]` }) : error;
  }
}

async function writeTables(models: Models, file: FileHandle): Promise<void> {
  const write = (text: string) => file.appendFile(text);
  let separator = "{";
  for (const name of tableImport) {
    await write(`${separator}"${name}":[`);
    let isFirst = true;
    for await (const rows of modelOf(models, name).exportInBlocks()) {
      // To read them has held the event loop already.
      await nextRound();
      let list = "";
      for await (const row of unhurried(rows)) {
        list += isFirst ? JSON.stringify(row) : `,${JSON.stringify(row)}`;
        isFirst = false;
      }
      await write(list);
    }
    await write("]");
    separator = ",";
  }
  await write("}");
}
