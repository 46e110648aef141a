/*
 * Checks the helpers behind a paged table: the address of a request, the reuse of old records, the
 * paging arithmetic and the numbers put into texts.
 */
import { parse } from "qs";
import { expect, test } from "vitest";
import { withNumbers } from "../runtime/text.ts";
import { keepUnchanged, lastStart, pagesAround, tableAddress } from "./tableRequest.ts";

test("the address carries what the table routes read", () => {
  const view = { start: 20, length: 10, column: 1, direction: "desc", search: "a&b=ж" } as const;
  const address = tableAddress("events?fromDate=5", 3, view, [
    { name: "time" },
    { name: "entity", data: "pass" },
  ]);
  expect(address).toMatch(/^events\?fromDate=5&draw=3&/);
  // Parsing undoes the encoding and the brackets, so numbers come back as strings. An unencoded
  // "&" would have cut the search short at "a".
  expect(parse(address.split("?")[1] ?? "")).toMatchObject({
    start: "20",
    length: "10",
    search: { value: "a&b=ж" },
    order: [{ column: "1", dir: "desc" }],
    columns: [
      { data: "time", name: "time" },
      { data: "pass", name: "entity" },
    ],
  });
});

test("a record that comes again unchanged is the same object, wherever it stands", () => {
  const [one, two] = [{ id: 1, state: { isOn: true } }, { id: 2 }];
  const fresh = [{ id: 3 }, { id: 2 }, { id: 1, state: { isOn: false } }];
  const kept = keepUnchanged<{ id: number }>([one, two], fresh, ({ id }) => id);
  expect(kept).toEqual(fresh);
  // toEqual looks at contents alone, so identity is checked apart: 1 differs in its nested state
  // and 3 is new, which leaves 2.
  expect(kept.map((record) => record === one || record === two)).toEqual([false, true, false]);
});

test.each([
  [0, 0],
  [10, 0],
  [11, 10],
  [30, 20],
])("of %i records the last page begins at %i", (records, start) => {
  expect(lastStart(records, 10)).toBe(start);
});

test.each([
  [0, 3, [0, 1, 2]],
  [0, 9, [0, 1, 2, 3, 4]],
  [4, 9, [2, 3, 4, 5, 6]],
  [8, 9, [4, 5, 6, 7, 8]],
])("around page %i of %i", (page, pages, shown) => {
  // Near the end the window stops moving: for page 8 of 9 it begins at min(6, 4) = 4.
  expect(pagesAround(page, pages)).toEqual(shown);
});

test("numbers take their places in a text", () => {
  expect(withNumbers("_START_ to _END_, _OTHER_", { START: 1, END: 10 })).toBe("1 to 10, _OTHER_");
});
