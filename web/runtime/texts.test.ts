/*
 * Checks the functions that turn stored values into the text of the pages: cutting, colours,
 * times, dictionary texts and messages. Fixed values go in and the exact text is compared. Small
 * dictionaries are passed in by hand, so the cases for missing texts don't depend on the real
 * wording.
 */
import { describe, expect, test } from "vitest";
import { messageText } from "./messages.ts";
import { hexOf, rgbOf } from "./swatches.ts";
import { templateText } from "./template.ts";
import { trunc } from "./text.ts";
import { doorTimeText, timeOfDay, timeOfDayText } from "./time.ts";

test("a text is cut only beyond its length", () => {
  expect(trunc("x".repeat(41))).toBe(`${"x".repeat(40)}...`);
  expect(trunc("x".repeat(40))).toBe("x".repeat(40));
});

test("colours are written in two ways", () => {
  expect(hexOf("rgb(69, 170, 2)")).toBe("#45aa02");
  expect(rgbOf("#45aa02")).toBe("rgb(69, 170, 2)");
});

test("a door time is shown as it stands, wherever the browser is", () => {
  expect(doorTimeText(Date.UTC(2025, 2, 1, 8, 5, 9, 7))).toBe("01/03/2025 08:05:09");
  expect(doorTimeText(Date.UTC(2025, 2, 1, 8, 5, 9, 7), true)).toBe("01/03/2025 08:05:09.007");
  // 08:00 is 8 * 3,600,000 ms; 23:59 is 82,800,000 + 3,540,000 ms.
  expect([timeOfDayText(28_800_000), timeOfDay("23:59")]).toEqual(["08:00", 86_340_000]);
});

describe("texts of the dictionary", () => {
  const dictionary = { nav: { profile: "Profile" }, of: "from" };

  // "constructor" is inherited, not the section's own key, so it counts as missing. Below
  // "missing" the search stands on the string "?", which has nothing under it.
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

  // ADD_ERROR_DATA is found from `error` though it stands in `ok`; DONE isn't, and shows its code.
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
