/*
 * Runs keepPlaces on strings whose letters serve as both record and key, and writes the places
 * back as a string to compare.
 */
import { expect, test } from "vitest";
import { keepPlaces } from "./tablePlaces.ts";

/** Each record is a letter, a free place is a dot. The pointer rests on "b". */
test.each([
  ["sorted anew", "abc", "cab", true, "abc"],
  ["a new one", "abc", "xabc", false, "abcx"],
  ["one has left, and none has come", "abc", "bc", false, ".bc"],
  ["one has left, and another has come", "abc", "xbc", false, "xbc"],
  ["the pointed one was pushed to another page", "abc", "xac", true, "abcx"],
  ["the pointed one was removed", "abc", "xac", false, "a.cx"],
])("%s", (_case, known, listed, hasOtherPages, expected) => {
  const places = [...known].map((row) => ({ row }));
  // A gap is told by being truthy, so the height must not be 0 here: in the last case "b" would
  // then show instead of the dot.
  const scene = { pointed: new Set([1]), hasOtherPages, heightOf: () => 40 };
  const kept = keepPlaces(places, [...listed], (row) => row, scene);
  expect(kept.map(({ row, gap }) => (gap ? "." : row)).join("")).toBe(expected);
});
