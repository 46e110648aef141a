import { setImmediate as nextRound } from "node:timers/promises";

/** The event loop also polls the doors. */
const LONGEST_HOLD_MS = 10;

/** The items one by one, with a pause whenever working on them has held the event loop for long enough. */
export async function* unhurried<Item>(items: Iterable<Item> | AsyncIterable<Item>): AsyncGenerator<Item> {
  let resumed = performance.now();
  for await (const item of items) {
    if (performance.now() - resumed > LONGEST_HOLD_MS) {
      await nextRound();
      resumed = performance.now();
    }
    yield item;
  }
}
