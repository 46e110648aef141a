import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Scheduler } from "./scheduler.ts";

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 });
});

afterEach(() => {
  vi.useRealTimers();
});

function take(scheduler: Scheduler, count: number, mode: "NORMAL" | "FIRE" = "NORMAL") {
  return Array.from({ length: count }, () => scheduler.next(mode));
}

test("a round reads the journals between all other steps", () => {
  const scheduler = new Scheduler();
  scheduler.begin("PULL_CONTROLLER_INFO");
  scheduler.begin("FIRE_MODE_ACTION");
  vi.advanceTimersByTime(6000);
  const round = take(scheduler, 10, "FIRE");
  expect(round.filter((_, index) => index % 2 === 0).slice(0, 5)).toEqual(
    Array(5).fill("SYNC_CONTROLLER_EVENTS"),
  );
  expect(round.filter((step) => step !== "SYNC_CONTROLLER_EVENTS")).toEqual([
    "PULL_CONVERTER_INFO",
    "PULL_CONTROLLER_INFO",
    "SYNC_CONTROLLER_FIRE_MODE",
    "SYNC_CONTROLLER_GENERIC_INFO",
    "FIRE_MODE_ACTION",
  ]);
});

test("a step that isn't due gives its turn to the journals", () => {
  const scheduler = new Scheduler();
  take(scheduler, 10);
  expect(new Set(take(scheduler, 10))).toEqual(new Set(["SYNC_CONTROLLER_EVENTS"]));
});

test("controllers are asked for their information only after the converter", () => {
  const scheduler = new Scheduler();
  expect(take(scheduler, 10)).not.toContain("PULL_CONTROLLER_INFO");
  scheduler.begin("PULL_CONTROLLER_INFO");
  vi.advanceTimersByTime(5000);
  expect(take(scheduler, 10)).toContain("PULL_CONTROLLER_INFO");
});

test("a new mode comes before the round, and begins again when it was cut short", () => {
  const scheduler = new Scheduler();
  take(scheduler, 3);
  scheduler.spread("FIRE");
  expect(scheduler.pace).toBe("over");
  expect(take(scheduler, 2, "FIRE")).toEqual(["SYNC_CONTROLLER_FIRE_MODE", "FIRE_MODE_ACTION"]);
  scheduler.connect("FIRE");
  expect(take(scheduler, 2, "FIRE")).toEqual(["SYNC_CONTROLLER_FIRE_MODE", "FIRE_MODE_ACTION"]);
  expect(scheduler.next("FIRE")).toBe("SYNC_CONTROLLER_GENERIC_INFO");
  expect(scheduler.pace).toBe("urgent");
  expect(scheduler.next("FIRE")).toBe("SYNC_CONTROLLER_EVENTS");
  expect(scheduler.pace).toBe("patient");

  scheduler.connect("FIRE");
  scheduler.spread("NORMAL");
  expect(take(scheduler, 2)).toEqual(["SYNC_CONTROLLER_FIRE_MODE", "SYNC_CONTROLLER_GENERIC_INFO"]);
  expect(scheduler.next("NORMAL")).toBe("SYNC_CONTROLLER_EVENTS");
});

test("in a fire the doors don't wait for the end of a long round", () => {
  const scheduler = new Scheduler();
  scheduler.spread("FIRE");
  take(scheduler, 3, "FIRE");
  vi.advanceTimersByTime(10_000);
  expect(take(scheduler, 3, "FIRE")).toEqual([
    "SYNC_CONTROLLER_FIRE_MODE",
    "FIRE_MODE_ACTION",
    "PULL_CONVERTER_INFO",
  ]);
  vi.advanceTimersByTime(10_000);
  expect(scheduler.next("NORMAL")).toBe("SYNC_CONTROLLER_EVENTS");
});
