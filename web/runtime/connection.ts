import { LANG_FILE } from "./language.ts";
import { Line } from "./lines.ts";
import { instantText } from "./time.ts";

const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 10_000;
const PROBE_TIMEOUT_MS = 5000;
const SERVER = "server";

const line = new Line("error");

/** Since when there has been no connection, to the server and to whatever else a page needs one. */
const losses = new Map<string, number>();

let lastAnswer = 0;

/** What ends the pauses that are under way. */
const sleepers = new Set<() => void>();

/** Tells the user since when a connection has been missing. */
export function markLost(what: string, since = Date.now()): void {
  if (losses.has(what)) return;
  losses.set(what, since);
  showLosses();
}

export function markBack(what: string): void {
  if (losses.delete(what)) showLosses();
}

function showLosses(): void {
  // Before it has its texts the page shows that it waits.
  if (!losses.size || !LANG_FILE.frame) line.hide();
  else
    line.show(LANG_FILE.frame.connectionLost.replace("_SINCE_", instantText(Math.min(...losses.values()))));
}

/** The server has answered, whatever it said. After a silence "connection-back" tells the page. */
export function noteAnswer(): void {
  lastAnswer = Date.now();
  if (!losses.has(SERVER)) return;
  markBack(SERVER);
  endPauses();
  document.dispatchEvent(new Event("connection-back"));
}

/** A request got no answer. It tells of a loss, with "connection-lost", unless another one was answered meanwhile. */
export function noteSilence(sentAt: number): void {
  if (lastAnswer > sentAt || losses.has(SERVER)) return;
  markLost(SERVER, sentAt);
  document.dispatchEvent(new Event("connection-lost"));
  void probe();
}

/** While there is no connection this alone asks for the server, on behalf of the whole page. */
async function probe(): Promise<void> {
  for (let pause = FIRST_PAUSE_MS; losses.has(SERVER); pause = Math.min(pause * 2, LONGEST_PAUSE_MS)) {
    await sleep(pause);
    const request = { cache: "no-store", signal: AbortSignal.timeout(PROBE_TIMEOUT_MS) } as const;
    await fetch("/version", request).then(noteAnswer, () => {});
  }
}

/** Waits, and as long as there is no connection to the server. Its return ends every pause. */
export async function pause(duration: number): Promise<void> {
  await sleep(duration);
  while (losses.has(SERVER)) await sleep(LONGEST_PAUSE_MS);
}

export function endPauses(): void {
  for (const end of [...sleepers]) end();
}

function sleep(duration: number): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer);
      sleepers.delete(end);
      resolve();
    };
    const timer = setTimeout(end, duration);
    sleepers.add(end);
  });
}
