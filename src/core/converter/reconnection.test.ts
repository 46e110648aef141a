/*
 * Checks when a lost converter line may be opened again, with Date alone faked, so time moves just
 * when a test sets it.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { Reconnection } from "./reconnection.ts";

let reconnection: Reconnection;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["Date"] });
  reconnection = new Reconnection();
  return () => vi.useRealTimers();
});

function isDueAfter(ms: number): boolean {
  vi.setSystemTime(Date.now() + ms);
  return reconnection.isDue;
}

test("a converter that hangs up at once is tried each second for five minutes, and then with patience", () => {
  for (let seconds = 0; seconds < 300; seconds++) {
    expect(isDueAfter(1000)).toBe(true);
    reconnection.begin();
    reconnection.lose(false);
  }
  // The first failure was noted at second 1, so at second 301 the quick time is over: 1 and 29
  // seconds after the last attempt are too soon, 30 are enough.
  expect([isDueAfter(1000), isDueAfter(28_000), isDueAfter(1000)]).toEqual([false, false, true]);
});

test("a line that is lost again just after its doors have heard of a fire is tried at once", () => {
  reconnection.isPressing = true;
  reconnection.begin();
  vi.setSystemTime(Date.now() + 2000);
  reconnection.lose(true);
  reconnection.isPressing = false;
  expect(reconnection.isDue).toBe(true);
});
