/*
 * Checks the rules by which pickers offer and keep tree records, and how zone lists shorten their
 * texts and get their number of rows.
 */
import { expect, test } from "vitest";
import { treeChoices, withoutRivals } from "./pickerRules.ts";
import { createTreeObject, type TreeRecord } from "./trees.ts";
import { cut, rowsFor } from "./zoneList.ts";

const zones = (): TreeRecord[] => [
  { id: 1, name: "Office" },
  { id: 2, name: "Yard", parentId: null },
  { id: 3, name: "x".repeat(41), parentId: 1 },
  { id: 4, name: "Cellar", parentId: 3 },
];

function offered(chosen: string[]) {
  return treeChoices(createTreeObject(zones()), chosen);
}

test("a tree is offered from the top down, indented, with the way to each record", () => {
  const cut = `${"x".repeat(40)}...`;
  expect(offered([]).offered.map(({ name, breadcrumb }) => [name, breadcrumb])).toEqual([
    ["Office", "->Office"],
    [`-${cut}`, `->Office->${cut}`],
    ["--Cellar", `->Office->${cut}->Cellar`],
    ["Yard", "->Yard"],
  ]);
});

test("a chosen record takes all below it off the offer, and gives it back", () => {
  // 4 hangs below 3, which hangs below 1, so choosing 1 takes both off the offer and drops 4 from
  // the kept ones.
  expect(offered(["4", "1"])).toMatchObject({ offered: [{ id: 1 }, { id: 2 }], kept: ["1"] });
  expect(offered(["2"]).offered).toHaveLength(4);
});

test.each([
  [["-1", "5"], ["5"]],
  [["5", "7", "-1"], ["-1"]],
  [[], ["-1"]],
  [
    ["5", "7"],
    ["5", "7"],
  ],
])("of %j remain %j", (chosen, kept) => {
  // The last choice decides between "-1" and the others, and an empty choice falls back to "-1".
  expect(withoutRivals(chosen, "-1")).toEqual(kept);
});

test("the longest beginning that fits is shown", () => {
  const fits = (text: string) => text.length <= 8;
  // The dots count towards the 8 characters. "Hall ..." would fit as well, but the space before
  // the dots is dropped.
  expect(["Office", "The big office", "Hall 12 and 13"].map((text) => cut(text, fits))).toEqual([
    "Office",
    "The b...",
    "Hall...",
  ]);
});

test.each([
  [10, 5],
  [11, 10],
  [21, 20],
])("%i zones show %i rows", (zones, rows) => {
  expect(rowsFor(zones)).toBe(rows);
});
