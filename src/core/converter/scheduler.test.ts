/*
 * Checks the order in which a Scheduler hands out polling steps, on a clock that stands at
 * 1,000,000 ms until a test moves it. That start lies far beyond the longest interval, so a step
 * whose stamp is 0 is due at once.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Scheduler } from "./scheduler.ts";

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 });
});

afterEach(() => {
  vi.useRealTimers();
});

/** The first step of a connection stands for itself. */
function connected(): Scheduler {
  const scheduler = new Scheduler();
  scheduler.next();
  return scheduler;
}

function take(scheduler: Scheduler, count: number) {
  return Array.from({ length: count }, () => scheduler.next());
}

test("a round reads the journals between all other steps", () => {
  const scheduler = connected();
  scheduler.begin("PULL_CONTROLLER_INFO");
  vi.advanceTimersByTime(5000);
  // PULL_CONTROLLER_INFO and the clock step were stamped 5000 ms ago, enough for their 5000 and
  // 4000 ms; PULL_CONVERTER_INFO still has its 0.
  const round = take(scheduler, 10);
  expect(round.filter((_, index) => index % 2 === 0)).toEqual(Array(5).fill("SYNC_CONTROLLER_EVENTS"));
  expect(round.filter((step) => step !== "SYNC_CONTROLLER_EVENTS")).toEqual([
    "PULL_CONVERTER_INFO",
    "PULL_CONTROLLER_INFO",
    "SYNC_CONTROLLER_GENERIC_INFO",
  ]);
});

test("a step that isn't due gives its turn to the journals", () => {
  const scheduler = connected();
  take(scheduler, 10);
  expect(new Set(take(scheduler, 10))).toEqual(new Set(["SYNC_CONTROLLER_EVENTS"]));
});

test("controllers are asked for their information only after the converter", () => {
  const scheduler = connected();
  expect(take(scheduler, 10)).not.toContain("PULL_CONTROLLER_INFO");
  scheduler.begin("PULL_CONTROLLER_INFO");
  vi.advanceTimersByTime(5000);
  expect(take(scheduler, 10)).toContain("PULL_CONTROLLER_INFO");
});

test("on each connection the clocks come first, and nothing gets in between", () => {
  const scheduler = connected();
  take(scheduler, 3);
  expect(scheduler.isPatient).toBe(true);
  scheduler.connect();
  expect(scheduler.isPatient).toBe(false);
  expect(scheduler.next()).toBe("SYNC_CONTROLLER_GENERIC_INFO");
  expect(scheduler.isPatient).toBe(false);
  // The round goes on where it stopped: its fourth step, PULL_CONTROLLER_INFO, has no stamp yet
  // and gives its turn to the journals.
  expect(scheduler.next()).toBe("SYNC_CONTROLLER_EVENTS");
  expect(scheduler.isPatient).toBe(true);
});
