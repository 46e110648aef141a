import { departmentsOfMiravo } from "./miravoXml.ts";
import { workersOfPellion } from "./pellion.ts";
import { parseDataXLSXandCSVtoJSON } from "./sheetReader.ts";
import type { WorkerRecord } from "./workerRecord.ts";
import { workerOfMiravoSheet, workerOfSheet } from "./workersSheet.ts";
import { workersOfXml } from "./workersXml.ts";

/** What each kind of file holds. Nothing when it is a file of another kind. */
export const readers = {
  json: (file: Uint8Array) => listOf(JSON.parse(utf8(file))),
  xml: (file: Uint8Array) => workersOfXml(utf8(file)),
  csv: async (file: Uint8Array) => (await parseDataXLSXandCSVtoJSON(utf8(file), "csv")).map(workerOfSheet),
  miravoXml: (file: Uint8Array) => departmentsOfMiravo(utf8OrWindows1251(file)),
  miravoXlsx: async (file: Uint8Array) =>
    (await parseDataXLSXandCSVtoJSON(file, "xlsx")).map(workerOfMiravoSheet),
  pellion: async (file: Uint8Array) =>
    workersOfPellion(await parseDataXLSXandCSVtoJSON(utf8OrWindows1251(file), "csv", ";")),
};

export type FileKind = keyof typeof readers;

function listOf(content: unknown): WorkerRecord[] | undefined {
  return Array.isArray(content) ? content : undefined;
}

/** Without a byte order mark. Other bytes are refused: nobody could read the names. */
function utf8(file: Uint8Array): string {
  return new TextDecoder("utf-8", { fatal: true }).decode(file);
}

function utf8OrWindows1251(file: Uint8Array): string {
  try {
    return utf8(file);
  } catch {
    return new TextDecoder("windows-1251").decode(file);
  }
}
