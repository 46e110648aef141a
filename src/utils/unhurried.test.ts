/*
 * Loops of busy work run through `unhurried` while a `setImmediate` that renews itself counts the
 * rounds the event loop still gets.
 */
import { expect, test } from "vitest";
import { unhurried } from "./unhurried.ts";

function work(): void {
  const end = performance.now() + 6;
  while (performance.now() < end);
}

/** How often the event loop went on during the task. */
async function roundsDuring(task: () => Promise<unknown>): Promise<number> {
  let rounds = 0;
  let isRunning = true;
  const count = () => {
    rounds++;
    if (isRunning) setImmediate(count);
  };
  setImmediate(count);
  await task();
  isRunning = false;
  return rounds;
}

async function loop(length: number): Promise<void> {
  for await (const _ of unhurried(Array(length))) work();
}

test("the event loop goes on during a long loop, many short ones, and some side by side", async () => {
  const shortOnes = async () => {
    for (let n = 0; n < 20; n++) await loop(1);
  };
  const sideBySide = () => Promise.all([loop(10), loop(10)]);
  // Each task works on 20 items for 6 ms each. A pause falls due after two of them, as 12 ms
  // exceed 10, so about ten pauses come.
  for (const task of [() => loop(20), shortOnes, sideBySide])
    expect(await roundsDuring(task)).toBeGreaterThanOrEqual(9);
});
