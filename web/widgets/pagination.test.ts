/*
 * Checks which pages are offered in seven slots, near both ends and in the middle.
 */
import { expect, test } from "vitest";
import { getPageList } from "./pagination.ts";

test.each([
  [1, 1, "1"],
  [7, 4, "1 2 3 4 5 6 7"],
  [20, 1, "1 2 3 4 5 . 20"],
  [20, 4, "1 2 3 4 5 . 20"],
  [20, 10, "1 . 9 10 11 . 20"],
  [20, 17, "1 . 16 17 18 19 20"],
  [20, 18, "1 . 16 17 18 19 20"],
])("of %i pages, page %i shows %s", (pages, page, expected) => {
  // Gaps come as 0; the word boundaries spare the zeros in 10 and 20.
  expect(getPageList(pages, page, 7).join(" ").replace(/\b0\b/g, ".")).toBe(expected);
});
