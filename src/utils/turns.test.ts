import { setImmediate as later } from "node:timers/promises";
import { expect, test } from "vitest";
import { Turns } from "./turns.ts";

test("tasks of one key wait for each other, also for a failed one; other keys don't wait", async () => {
  const turns = new Turns();
  const steps: string[] = [];
  const task =
    (name: string, fails = false) =>
    async () => {
      steps.push(`${name} begins`);
      await later();
      steps.push(`${name} ends`);
      if (fails) throw new Error(name);
    };
  const results = await Promise.allSettled([
    turns.take(1, task("first", true)),
    turns.take(1, task("second")),
    turns.take(2, task("other")),
  ]);
  expect(results.map(({ status }) => status)).toEqual(["rejected", "fulfilled", "fulfilled"]);
  expect(steps.filter((step) => !step.startsWith("other"))).toEqual([
    "first begins",
    "first ends",
    "second begins",
    "second ends",
  ]);
  expect(steps.indexOf("other begins")).toBeLessThan(steps.indexOf("first ends"));
});
