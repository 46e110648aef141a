import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Poll } from "./polls.ts";

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("a poll outlives an answer that can't be shown", async () => {
  const report = vi.fn();
  vi.stubGlobal("reportError", report);
  const ask = vi.fn(async () => true);
  ask.mockRejectedValueOnce(new TypeError("It has no name"));
  const poll = new Poll(ask, () => 1000);
  void poll.start();
  await vi.advanceTimersByTimeAsync(5000);
  poll.stop();
  expect(report).toHaveBeenCalledOnce();
  expect(ask).toHaveBeenCalledTimes(4);
});

test("a poll pauses longer while it fails, and asks no more once it is stopped", async () => {
  const start = Date.now();
  const asked: number[] = [];
  let isWell = true;
  const poll = new Poll(
    async () => {
      asked.push((Date.now() - start) / 1000);
      return isWell;
    },
    () => 5000,
  );
  void poll.start();
  await vi.advanceTimersByTimeAsync(5000);
  isWell = false;
  await vi.advanceTimersByTimeAsync(95_000);
  expect(asked).toEqual([5, 10, 20, 40, 70, 100]);
  isWell = true;
  await vi.advanceTimersByTimeAsync(35_000);
  expect(asked.slice(6)).toEqual([130, 135]);
  poll.stop();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(asked).toHaveLength(8);
});
