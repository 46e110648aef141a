import { monitorEventLoopDelay } from "node:perf_hooks";
import { median } from "../figure.ts";

export async function timeOf(task: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await task();
  return performance.now() - start;
}

/** The longest time for which the task held the event loop. */
export async function holdOf(task: () => Promise<unknown>): Promise<number> {
  const loop = monitorEventLoopDelay({ resolution: 1 });
  loop.enable();
  await task();
  loop.disable();
  return loop.max / 1e6;
}

export async function repeated(rounds: number, measureOnce: () => Promise<number>): Promise<number> {
  const values: number[] = [];
  for (let round = 0; round < rounds; round++) values.push(await measureOnce());
  return median(values);
}
