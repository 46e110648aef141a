import { setImmediate as nextTurn } from "node:timers/promises";

/** Waits for what sockets and other processes bring, also while the clock stands still. */
export async function until(condition: () => boolean): Promise<void> {
  while (!condition()) await nextTurn();
}
