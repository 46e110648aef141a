import { expect, test } from "vitest";
import { lockTime } from "./lockTime.ts";

test.each([
  ["0", "0"],
  ["5", "5"],
  [" 2,5 ", "2.5"],
  ["25.5", "25.5"],
  ["25.6", undefined],
  ["30", undefined],
  ["1.25", undefined],
  ["-1", undefined],
  ["1e1", undefined],
  ["", undefined],
])("a lock time typed as [%s]", (typed, sent) => {
  expect(lockTime(typed)).toBe(sent);
});
