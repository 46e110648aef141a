import { expect, test } from "vitest";
import { LatestAnswer } from "./latest.ts";

test("an opening counts until the next one or its end", () => {
  const answers = new LatestAnswer();
  const first = answers.open();
  expect([first(), first()]).toEqual([true, true]);
  const second = answers.open();
  expect([first(), second()]).toEqual([false, true]);
  answers.end();
  expect(second()).toBe(false);
});

test("a polled answer is dropped once a newer one was taken, not when a newer one was asked for", () => {
  const answers = new LatestAnswer();
  const [first, second, third] = [answers.poll(), answers.poll(), answers.poll()];
  expect([first(), third(), second()]).toEqual([true, true, false]);
  const polled = answers.poll();
  answers.open();
  expect(polled()).toBe(false);
});
