/*
 * Checks sorting, searching and paging of `memoryTable` on five rows, whose values mix numbers,
 * numeric text, plain text, nulls and a missing field. Queries hold strings, as they come from a
 * URL.
 */
import { expect, test } from "vitest";
import { memoryTable } from "./memoryTable.ts";

const rows = [
  { id: 1, name: "Ворота", cards: "12", at: { address: "10.0.0.5" } },
  { id: 2, name: "gate", cards: 9, at: { address: null } },
  { id: 3, name: "Gate", cards: "-" },
  { id: 4, name: "Attic", cards: null },
  { id: 5, name: "Attic", cards: 100, at: { address: "Актёрская" } },
];

const sortable = new Map<unknown, (row: (typeof rows)[number]) => unknown>([
  ["name", ({ name }) => name],
  ["cards", ({ cards }) => cards],
]);

const ask = (query: object) => memoryTable(rows, { start: "0", length: "10", ...query }, sortable);
/**
 * Column "1" points at the second entry of `columns`, whose name is looked up in `sortable`.
 */
const sortedBy = (name: string, dir: string) =>
  ask({ order: [{ column: "1", dir }], columns: [{ name: "id" }, { name }] }).data.map(({ id }) => id);

test("numbers are sorted by value, then texts in any letter case, then what has no value", () => {
  // By value 9, "12" and 100 come first, then the text "-", then null.
  expect(sortedBy("cards", "asc")).toEqual([2, 1, 5, 3, 4]);
  expect(sortedBy("cards", "desc")).toEqual([4, 3, 5, 1, 2]);
  // Only the exact "desc" turns the order round, so "DESC" sorts upwards. Rows that compare equal,
  // such as "gate" and "Gate", keep their order both ways.
  expect(sortedBy("name", "DESC")).toEqual([4, 5, 2, 3, 1]);
  expect(sortedBy("name", "desc")).toEqual([1, 2, 3, 4, 5]);
  expect(() => sortedBy("door", "asc")).toThrow("[door]");
});

test("a search looks through all values to any depth, and the page is cut from what it finds", () => {
  const found = ask({ draw: "7", search: { value: "ВОРО" } });
  expect(found).toMatchObject({ draw: "7", recordsTotal: 5, recordsFiltered: 1, data: [{ id: 1 }] });
  for (const value of ["актёр", "АКТЕР"]) expect(ask({ search: { value } }).data).toEqual([rows[4]]);
  expect(ask({ search: { value: "0.0.0" } }).recordsFiltered).toBe(1);
  // Nulls are skipped, not searched as the text "null".
  expect(ask({ search: { value: "null" } }).recordsFiltered).toBe(0);
  expect(ask({ start: "3", length: "1" }).data).toEqual([rows[3]]);
});

test.each([{ length: undefined }, { start: undefined }, { length: "-1" }])("%o gives no rows", (query) => {
  expect(ask(query)).toMatchObject({ recordsTotal: 5, recordsFiltered: 5, data: [] });
});
