import { monitorEventLoopDelay } from "node:perf_hooks";
import { median } from "../figure.ts";

export async function timeOf(task: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await task();
  return performance.now() - start;
}

/** The longest time for which the task held the event loop. Other programs only make it longer. */
export async function holdOf(task: () => Promise<unknown>): Promise<number> {
  const loop = monitorEventLoopDelay({ resolution: 1 });
  loop.enable();
  await task();
  loop.disable();
  return loop.max / 1e6;
}

export async function repeated(
  rounds: number,
  measureOnce: () => Promise<number>,
  choose = median,
): Promise<number> {
  const values: number[] = [];
  for (let round = 0; round < rounds; round++) values.push(await measureOnce());
  return choose(values);
}

export function least(values: number[]): number {
  return Math.min(...values);
}
