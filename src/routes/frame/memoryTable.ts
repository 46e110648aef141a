import type { Request } from "express";
import { withSingleBlanks } from "../../utils/singleBlanks.ts";
import { withoutDots } from "../../utils/withoutDots.ts";
import type { TableReply } from "./list.ts";
import { deviceTableRequest, type SortColumns } from "./read.ts";

/** The value that a row is sorted by. */
type SortKey<Row> = (row: Row) => unknown;

/** One page of rows that are held in memory. `searched` is what the search looks through, all of a row unless given. */
export function memoryTable<Row extends object>(
  rows: readonly Row[],
  query: Request["query"],
  sortable: SortColumns<SortKey<Row>>,
  searched: (row: Row) => object = (row) => row,
): TableReply<Row> {
  const { draw, whereLike, order, limit, offset } = deviceTableRequest(query, sortable);
  const text = searchable(whereLike);
  const found = text ? rows.filter((row) => searchData(searched(row), text)) : [...rows];
  const [term] = order;
  const sorted = term ? sort(found, ...term) : found;
  return {
    draw,
    recordsTotal: rows.length,
    recordsFiltered: found.length,
    data: sorted.slice(offset, offset + limit),
  };
}

/** Whether the searchable text occurs in any value of the record, to any depth. */
function searchData(record: object, text: string): boolean {
  return Object.values(record).some((value) => {
    if (value === null || value === undefined) return false;
    return typeof value === "object" ? searchData(value, text) : searchable(String(value)).includes(text);
  });
}

function searchable(text: string): string {
  return withoutDots(withSingleBlanks(text).toLowerCase());
}

/** Numbers come first, also those held as text, then texts, then rows without a value; "desc" turns it round. */
function sort<Row>(rows: Row[], key: SortKey<Row>, direction: string): Row[] {
  const sign = direction === "desc" ? -1 : 1;
  const keyed = rows.map((row) => ({ row, value: sortValue(key(row)) }));
  return keyed.sort((a, b) => sign * compare(a.value, b.value)).map(({ row }) => row);
}

type SortValue = number | string | undefined;

function sortValue(value: unknown): SortValue {
  if (value === null || value === undefined) return undefined;
  if (typeof value === "number" || /^-?\d+(\.\d+)?$/.test(String(value))) return Number(value);
  return String(value);
}

const texts = new Intl.Collator(undefined, { sensitivity: "accent" });
const ranks = { number: 0, string: 1, undefined: 2 };

function compare(a: SortValue, b: SortValue): number {
  if (typeof a === "number" && typeof b === "number") return a - b;
  if (typeof a === "string" && typeof b === "string") return texts.compare(a, b);
  return ranks[typeof a as keyof typeof ranks] - ranks[typeof b as keyof typeof ranks];
}
