import { isUtf8 } from "node:buffer";
import type { FileFault } from "./fileFault.ts";
import { workersOfMiravo } from "./miravoXml.ts";
import { workersOfPellion } from "./pellion.ts";
import { parseDataXLSXandCSVtoJSON } from "./sheetReader.ts";
import type { FileRecord, WorkerRecord } from "./workerRecord.ts";
import { workersOfMiravoSheet, workersOfSheet } from "./workersSheet.ts";
import { workersOfXml } from "./workersXml.ts";

type Read = FileRecord[] | FileFault | undefined;

/** Each answers what its kind of file holds, or what is wrong with it, and nothing about a file of another kind. */
export const readers = {
  json: (file: Uint8Array) => listOf(utf8(file)),
  xml: (file: Uint8Array) => workersOfXml(utf8(file)),
  // Spreadsheet programs offer several encodings, and the one of the country first.
  csv: async (file: Uint8Array) => (isUtf8(file) ? workersOfSheet(utf8(file)) : { encoding: "UTF-8" }),
  miravoXml: (file: Uint8Array) => workersOfMiravo(utf8OrWindows1251(file)),
  miravoXlsx: workersOfMiravoSheet,
  pellion: async (file: Uint8Array) =>
    workersOfPellion(await parseDataXLSXandCSVtoJSON(utf8OrWindows1251(file), "csv", ";")),
} satisfies Record<string, (file: Uint8Array) => Read | Promise<Read>>;

export type FileKind = keyof typeof readers;

function listOf(json: string): WorkerRecord[] | undefined {
  try {
    const content = JSON.parse(json);
    return Array.isArray(content) ? content : undefined;
  } catch {
    // The reason would quote the file, which can hold PINs.
    throw new Error("The file is no complete JSON.");
  }
}

/** It leaves out a byte order mark. In another encoding people would get names that nobody can read. */
function utf8(file: Uint8Array): string {
  if (!isUtf8(file)) throw new Error("The file is not encoded in UTF-8.");
  return new TextDecoder().decode(file);
}

function utf8OrWindows1251(file: Uint8Array): string {
  return new TextDecoder(isUtf8(file) ? "utf-8" : "windows-1251").decode(file);
}
