/*
 * Checks the small functions that judge typed fields and turn values into texts, from ports and
 * addresses to colours, door times and messages. The field checks get a plain object that keeps
 * its class marks in a set, so they need no real input element; the other checks work on plain
 * values.
 */
import { describe, expect, test } from "vitest";
import { ValidateInput, ValidateInt, validateEmail } from "./forms.ts";
import { messageText } from "./messages.ts";
import { hexOf, rgbOf } from "./swatches.ts";
import { templateText } from "./template.ts";
import { trunc } from "./text.ts";
import { doorTimeText, timeOfDay, timeOfDayText } from "./time.ts";

test("a text is cut only beyond its length", () => {
  expect(trunc("x".repeat(41))).toBe(`${"x".repeat(40)}...`);
  expect(trunc("x".repeat(40))).toBe("x".repeat(40));
});

/** A field as far as the checks know it. */
function fieldWith(value: string) {
  const marks = new Set<string>();
  const classList = {
    add: (mark: string) => marks.add(mark),
    remove: (...removed: string[]) => {
      for (const mark of removed) marks.delete(mark);
    },
  };
  // The cast hides that the object has only these three members. A check that calls another method
  // of a field fails here until that is added.
  return { marks, field: { value, classList, removeAttribute: () => {} } as unknown as HTMLInputElement };
}

test.each([
  ["8080", 8080],
  [" 42a", 42],
  ["0", "error"],
  ["-1", "error"],
  ["65536", "error"],
  ["port", "error"],
])("%j is the port %s", (text, port) => {
  const { field, marks } = fieldWith(text);
  // Zero is refused although it is the lower bound, while digits before a letter are enough.
  expect(ValidateInt(field, 0, 65_535)).toBe(port);
  expect([...marks]).toEqual([port === "error" ? "state-invalid" : "state-valid"]);
});

test("an empty field is an error only where it is required; blanks fill it", () => {
  expect(ValidateInput(fieldWith("").field)).toBe("error");
  expect(ValidateInput(fieldWith(" ").field)).toBe(" ");
  const { field, marks } = fieldWith("");
  marks.add("state-invalid");
  // The call stands first in the list, because it must have run before the marks are counted.
  expect([ValidateInput(field, false), marks.size]).toEqual(["", 0]);
  expect(ValidateInt(field, 0, 9, true)).toBeNaN();
});

test.each([
  ["john.smith@example.ru", true],
  ["John@[192.168.0.1]", true],
  ['"a b"@example.com', true],
  ["john@example", false],
  ["john..smith@example.com", false],
  ["john smith@example.com", false],
  ["john@example.c", false],
])("%s is an address: %s", (text, isValid) => {
  expect(validateEmail(text)).toBe(isValid);
});

test("colours are written in two ways", () => {
  expect(hexOf("rgb(69, 170, 2)")).toBe("#45aa02");
  expect(rgbOf("#45aa02")).toBe("rgb(69, 170, 2)");
});

test("a door time is shown as it stands, wherever the browser is", () => {
  // Date.UTC counts months from 0, so 2 is March.
  expect(doorTimeText(Date.UTC(2025, 2, 1, 8, 5, 9, 7))).toBe("01/03/2025 08:05:09");
  expect(doorTimeText(Date.UTC(2025, 2, 1, 8, 5, 9, 7), true)).toBe("01/03/2025 08:05:09.007");
  expect([timeOfDayText(28_800_000), timeOfDay("23:59")]).toEqual(["08:00", 86_340_000]);
});

describe("texts of the dictionary", () => {
  const dictionary = { nav: { profile: "Profile" }, of: "from" };

  // A missing entry of a known group reads as a question mark, a missing group as nothing. What an
  // object inherits, such as its constructor, is no entry.
  test.each([
    ["nav.profile", "Profile"],
    ["of", "from"],
    ["nav.missing", "?"],
    ["nav.constructor", "?"],
    ["missing.text", ""],
  ])("%s reads %j", (path, text) => {
    expect(templateText(dictionary, path)).toBe(text);
  });

  const groups = { ok: { DONE: "Done", ADD_ERROR_DATA: "Wrong data" }, error: { 5: "Five" } };

  // ADD_ERROR_DATA stands under ok and is found for error too, but DONE isn't, so one group
  // doesn't generally fill in for another. A code without a text is shown after a hash sign.
  test.each([
    ["DONE", "ok", "Done"],
    [5, "error", "Five"],
    [7, "error", "#7"],
    ["ADD_ERROR_DATA", "error", "Wrong data"],
    ["DONE", "error", "#DONE"],
    ["DONE", "timeout", "#DONE"],
  ] as const)("the message %s of the group %s reads %j", (code, group, text) => {
    expect(messageText(groups, code, group)).toBe(text);
  });

  test("there are no messages before the dictionary", () => {
    expect(messageText(undefined, "DONE", "ok")).toBe("ERRORs");
  });
});
