import { once } from "node:events";
import { setImmediate as nextRound } from "node:timers/promises";
import { MessageChannel, receiveMessageOnPort } from "node:worker_threads";
import { startThread } from "../../utils/thread.ts";
import { Turns } from "../../utils/turns.ts";
import type { FileKind, readers } from "./readers.ts";

/** A small file can unpack to gigabytes. */
const MEMORY_MB = 1024;

/** Others wait for their turn. */
const LONGEST_READ_MS = 60_000;

/** Each thread may take as much, so that there is only one at a time. */
const reads = new Turns();

type ReadBy<Kind extends FileKind> = Awaited<ReturnType<(typeof readers)[Kind]>>;

/**
 * Has a file of people read in a thread of its own: that would hold the event loop for seconds, and to hand over what is in
 * the file alone for a tenth of one. Nothing comes back from a file of another kind.
 */
export function readFile<Kind extends FileKind>(
  kind: Kind,
  path: string,
  longestMs = LONGEST_READ_MS,
): Promise<ReadBy<Kind>> {
  return reads.take("file", () => readAlone(kind, path, longestMs));
}

async function readAlone<Kind extends FileKind>(
  kind: Kind,
  path: string,
  longestMs: number,
): Promise<ReadBy<Kind>> {
  const { port1: ours, port2: port } = new MessageChannel();
  const thread = startThread(new URL("./readerThread", import.meta.url), {
    workerData: { kind, path, port },
    transferList: [port],
    resourceLimits: { maxOldGenerationSizeMb: MEMORY_MB },
  });
  let isLate = false;
  const limit = setTimeout(() => {
    isLate = true;
    void thread.terminate();
  }, longestMs);
  await once(thread, "exit").finally(() => clearTimeout(limit));
  if (isLate) throw new Error("It takes too long to read the file.");
  const records: unknown[] = [];
  for (let part = receiveMessageOnPort(ours); part; part = receiveMessageOnPort(ours)) {
    if (!Array.isArray(part.message)) return part.message;
    records.push(...part.message);
    await nextRound();
  }
  return records as ReadBy<Kind>;
}
