// Reads one file of people, and sends its records in portions that the other side can take between two other tasks.
import { readFile } from "node:fs/promises";
import { type MessagePort, workerData } from "node:worker_threads";
import { type FileKind, readers } from "./readers.ts";
import type { WorkerRecord } from "./workerRecord.ts";

const PORTION = 100;

/** The memory limit of a thread leaves out buffers, into which a small file can unpack gigabytes of pictures. */
const BUFFERS_LIMIT = 512 * 1024 * 1024;

setInterval(() => {
  if (process.memoryUsage().external > BUFFERS_LIMIT) throw new Error("The file unpacks to too much.");
}, 20).unref();

const { kind, path, port } = workerData as { kind: FileKind; path: string; port: MessagePort };
const read = await readers[kind](await readFile(path));
if (Array.isArray(read)) {
  const records: unknown[] = read;
  // Whose name is part of a name that is there already is refused as a namesake, but not the other way round: short names
  // come first. Departments have none, and keep their order.
  const nameLength = (record: unknown) => Number((record as WorkerRecord | null)?.fullName?.length ?? 0);
  records.sort((first, second) => nameLength(first) - nameLength(second));
  for (let start = 0; start < records.length; start += PORTION)
    port.postMessage(records.slice(start, start + PORTION));
} else port.postMessage(read);
