import { once } from "node:events";
import { setImmediate as nextRound } from "node:timers/promises";
import { MessageChannel, receiveMessageOnPort } from "node:worker_threads";
import { startThread } from "../../utils/thread.ts";
import { Turns } from "../../utils/turns.ts";
import type { FileKind, readers } from "./readers.ts";

/** A small file can unpack to gigabytes. */
const MEMORY_MB = 1024;

/** Each thread may take as much, so that there is only one at a time. */
const reads = new Turns();

export type RecordsOf<Kind extends FileKind> = NonNullable<Awaited<ReturnType<(typeof readers)[Kind]>>>;

/**
 * Has a file of people read in a thread of its own: that would hold the event loop for seconds, and to hand over what is in
 * the file alone for a tenth of one. Nothing comes back from a file of another kind.
 */
export function readFile<Kind extends FileKind>(
  kind: Kind,
  path: string,
): Promise<RecordsOf<Kind> | undefined> {
  return reads.take("file", () => readAlone(kind, path));
}

async function readAlone<Kind extends FileKind>(
  kind: Kind,
  path: string,
): Promise<RecordsOf<Kind> | undefined> {
  const { port1: ours, port2: port } = new MessageChannel();
  const thread = startThread(new URL("./readerThread", import.meta.url), {
    workerData: { kind, path, port },
    transferList: [port],
    resourceLimits: { maxOldGenerationSizeMb: MEMORY_MB },
  });
  await once(thread, "exit");
  const records: unknown[] = [];
  for (let part = receiveMessageOnPort(ours); part; part = receiveMessageOnPort(ours)) {
    if (!part.message) return undefined;
    records.push(...part.message);
    await nextRound();
  }
  return records as RecordsOf<Kind>;
}
