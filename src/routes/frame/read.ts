import type { IncomingMessage } from "node:http";
import type { Request } from "express";
import { naturalNumber } from "../../utils/numbers.ts";

/** Who has sent a request, as the logs name them. */
export function loginOf({ user }: Request): string {
  return user?.login || "-";
}

/** Whatever can't be an id becomes 0, the id of nothing. */
export function idOf(value: unknown): number {
  return naturalNumber(value) ?? 0;
}

/** Ids joined by commas; whatever can't be one is left out. */
export function idsOf(value: unknown): number[] {
  return String(value)
    .split(",")
    .flatMap((id) => naturalNumber(id) ?? []);
}

/** Browsers let no reply over HTTP replace a cookie that came over HTTPS, which therefore has a name of its own. */
export function overHttps(cookie: string): string {
  return `__Secure-${cookie}`;
}

export function cookieOf({ headers }: IncomingMessage, name: string): string | undefined {
  const start = `${name}=`;
  const cookie = headers.cookie?.split(/; */).find((pair) => pair.startsWith(start));
  return cookie?.slice(start.length);
}

export function hasBody({ headers }: Request): boolean {
  return "transfer-encoding" in headers || Number(headers["content-length"]) > 0;
}

/** Where no body came, there is an empty record. */
export function isEmpty(body: object): boolean {
  return Object.keys(body).length === 0;
}

interface TableQuery {
  draw?: unknown;
  start?: unknown;
  length?: unknown;
  search?: { value?: unknown };
  order?: Record<number, { column?: string; dir?: unknown } | undefined>;
  columns?: Record<string, { data?: unknown; name?: unknown } | undefined>;
}

/** One page of a browser's table. `draw` goes back as it came: by it the table knows which request is answered. */
export interface TableRequest<Key = string> {
  draw: unknown;
  limit?: number;
  offset?: number;
  whereLike: string;
  /** It has at most one term. */
  order: [key: Key, direction: string][];
}

/** What each column of a browser's table is sorted by. */
export type SortColumns<Key = string> = ReadonlyMap<unknown, Key>;

export function sameColumns(...names: string[]): SortColumns {
  return new Map(names.map((name) => [name, name]));
}

/** A page with more rows would fill the memory of the server. */
export const PAGE_LIMIT = 10_000;

/** Serves tables that name their columns by `data`. One that they can't be sorted by leaves them unsorted. */
export function tableRequest(query: Request["query"], columns: SortColumns): TableRequest {
  return pageOf(query, columns, "data", () => []);
}

/** Serves tables that refuse a query without a search or an order. Both may be empty. */
export function complete(query: Request["query"]): Request["query"] {
  if (query.search && query.order) return query;
  throw new Error("The search or the order of the table is missing.");
}

/**
 * Serves tables that refuse a column which they can't be sorted by. They name their columns by `name`, unless `by` says
 * otherwise. Whoever reads the page refuses it without a start or a length.
 */
export function strictTableRequest<Key>(
  query: Request["query"],
  columns: SortColumns<Key>,
  by: "data" | "name" = "name",
): TableRequest<Key> {
  return pageOf(query, columns, by, (column) => {
    throw new Error(`The table can't be sorted by [${column}]`);
  });
}

/** The same for the tables of the devices, which get no rows without a start or a length. */
export function deviceTableRequest<Key>(query: Request["query"], columns: SortColumns<Key>) {
  const { limit = 0, offset, ...request } = strictTableRequest(query, columns);
  return { ...request, limit: offset === undefined ? 0 : limit, offset: offset ?? 0 };
}

function pageOf<Key>(
  { draw, start, length, search, order, columns }: TableQuery,
  sortable: SortColumns<Key>,
  by: "data" | "name",
  unsorted: (column: unknown) => [],
): TableRequest<Key> {
  const limit = naturalNumber(length);
  const [first] = Object.values(order ?? {});
  const column = columns?.[first?.column ?? ""]?.[by];
  const key = sortable.get(column);
  return {
    draw,
    limit: limit && Math.min(limit, PAGE_LIMIT),
    offset: naturalNumber(start),
    whereLike: typeof search?.value === "string" ? search.value.trim() : "",
    order: !first ? [] : key === undefined ? unsorted(column) : [[key, String(first.dir)]],
  };
}
