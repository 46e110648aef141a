/*
 * Pins which requests are locked during a fire, and which device managers count as being in fire
 * mode.
 */
import { expect, test } from "vitest";
import { isFireMode, isLockedRoute } from "./fireModeLock.ts";

// The case of the method doesn't matter, that of the path does. One slash at the end is cut off
// before the lookup: `/params/` becomes `/params` and matches, while `/params//` keeps one and
// doesn't. An empty segment isn't taken for an id, and a missing method or path locks nothing.
test.each([
  ["PUT", "/controller/5/params", true],
  ["put", "/controller/5/params/", true],
  ["PUT", "/controller/5/params//", false],
  ["PUT", "/controller//params", false],
  ["PUT", "/Controller/5/params", false],
  ["GET", "/controller/5/params", false],
  ["PUT", "/controller/5/state/1", false],
  ["POST", "/converter/3/controller/7/door", true],
  ["DELETE", "/converter/3/controller/7", true],
  ["PUT", "/controller/5/replace", true],
  ["PUT", "/converter/3", true],
  ["PUT", "/converter/3/replace", true],
  ["DELETE", "/converter/3", true],
  ["POST", "/converter/3/controller", false],
  ["POST", "/converter", false],
  ["POST", "/import", true],
  ["POST", "/import/workers/json", false],
  ["POST", "/mode", false],
  ["PUT", "/", false],
  [undefined, "/converter/3", false],
  ["DELETE", undefined, false],
])("%s %s is locked: %s", (method, path, expected) => {
  expect(isLockedRoute(method, path)).toBe(expected);
});

test("without a device manager there is no fire mode", () => {
  expect([{ getMode: () => "FIRE" }, { getMode: () => "NORMAL" }, undefined].map(isFireMode)).toEqual([
    true,
    false,
    false,
  ]);
});
