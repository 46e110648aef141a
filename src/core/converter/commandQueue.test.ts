import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { failure, ok } from "../../utils/response.ts";
import { CommandQueue } from "./commandQueue.ts";

beforeEach(() => {
  vi.useFakeTimers();
});

afterEach(() => {
  vi.useRealTimers();
});

const run = async () => ok("done");
const busy = failure("ERROR_BUSY", "Conveter in CONNECTING");

test("the oldest command comes first, and only its sender hears of it", async () => {
  const queue = new CommandQueue();
  const first = queue.push({ controllerId: 1, fireLock: false, function: run });
  void queue.push({ controllerId: 2, fireLock: false, function: run });
  const command = queue.take();
  expect(command?.controllerId).toBe(1);
  command?.answer(ok("opened"));
  expect(await first).toMatchObject({ message: "opened" });
  expect(queue.take()?.controllerId).toBe(2);
  expect(queue.take()).toBeUndefined();
});

test("nobody waits longer than 10 s for a command to be sent, and it never is", async () => {
  const queue = new CommandQueue();
  const door = queue.push({ controllerId: 1, fireLock: true, function: run, refusal: () => undefined });
  void queue.push({ controllerId: 2, fireLock: true, function: run });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await door).toMatchObject({ status: "ERROR_TIMEOUT" });
  expect(queue.take()?.controllerId).toBe(2);
});

test("when the line is lost, commands get the refusal of a new one, and maintenance stays", async () => {
  const queue = new CommandQueue();
  const refused = queue.push({ controllerId: 1, fireLock: true, function: run, refusal: () => busy });
  const lost = queue.push({ controllerId: 2, fireLock: true, function: run, refusal: () => undefined });
  const clear = queue.push({ controllerId: 3, fireLock: true, function: run });
  queue.refuseAwaited();
  expect(await refused).toBe(busy);
  expect(await lost).toMatchObject({ status: "ERROR_BUSY", message: "Conveter in DISCONNECTED" });
  queue.refuse(() => busy);
  expect(await clear).toBe(busy);
  expect(vi.getTimerCount()).toBe(0);
});
