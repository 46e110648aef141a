import { setImmediate as nextRound } from "node:timers/promises";

/** The event loop also polls the doors. */
const LONGEST_HOLD_MS = 10;

/* All loops count as one: many short ones in a row, or some side by side, hold the event loop as a long one does. */
let resumed = 0;
let lastInLine = Promise.resolve();

/**
 * The items one by one, with a pause whenever working on them has held the event loop for long enough. It throws when the
 * work was given up meanwhile.
 */
export async function* unhurried<Item>(
  items: Iterable<Item> | AsyncIterable<Item>,
  signal?: AbortSignal,
): AsyncGenerator<Item> {
  for await (const item of items) {
    if (performance.now() - resumed > LONGEST_HOLD_MS) {
      lastInLine = lastInLine.then(() => nextRound());
      await lastInLine;
      resumed = performance.now();
    }
    signal?.throwIfAborted();
    yield item;
  }
}
