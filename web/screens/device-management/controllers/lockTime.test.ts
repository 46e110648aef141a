import { expect, test } from "vitest";
import { Refusal } from "../../../runtime/forms.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { lockTime } from "./lockTime.ts";

const HINT = "From 0 to 25.5 seconds";
Object.assign(LANG_FILE, { controllers: { lockTimeHint: HINT } });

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
  expect(lockTime(typed)).toEqual(sent ?? new Refusal(HINT));
});
