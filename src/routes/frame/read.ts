import type { Request } from "express";

/** A whole number from 0 up, out of a path, a query or a body. */
export function wholeNumber(value: unknown): number | undefined {
  const number = typeof value === "string" && /^\d+$/.test(value) ? Number(value) : value;
  return Number.isSafeInteger(number) && Number(number) >= 0 ? Number(number) : undefined;
}

/** Whatever can't be an id becomes 0, the id of nothing. */
export function idOf(value: unknown): number {
  return wholeNumber(value) ?? 0;
}

/** Ids joined by commas; whatever can't be one is left out. */
export function idsOf(value: unknown): number[] {
  return String(value)
    .split(",")
    .flatMap((id) => wholeNumber(id) ?? []);
}

export function cookieOf({ headers }: Request, name: string): string | undefined {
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

/** A page with more rows would fill the memory of the server. */
const PAGE_LIMIT = 10_000;

interface TableQuery {
  draw?: unknown;
  start?: unknown;
  length?: unknown;
  search?: { value?: unknown };
  order?: Record<number, { column?: string; dir?: unknown } | undefined>;
  columns?: Record<string, { data?: unknown; name?: unknown } | undefined>;
}

/**
 * The query of the browser's tables. `sortable` tells by which column of the database each one of theirs is sorted;
 * only the first sort column counts. `draw` goes back as it came: by it the table knows which request is answered.
 */
export function tableRequest(query: Request["query"], sortable: ReadonlyMap<unknown, string>) {
  const { order, columns }: TableQuery = query;
  const { column = "", dir } = order?.[0] ?? {};
  const sortedBy = sortable.get(columns?.[column]?.data);
  const terms: [column: string, direction: string][] = sortedBy ? [[sortedBy, String(dir)]] : [];
  return { ...pageOf(query), order: terms };
}

/**
 * The same for the tables of the devices. They sort by the names of their columns, and refuse one that `sortable`
 * doesn't know; without a start or a length they ask for no rows.
 */
export function deviceTableRequest<Key>(query: Request["query"], sortable: ReadonlyMap<unknown, Key>) {
  const { draw, limit, offset, whereLike } = pageOf(query);
  const { order, columns }: TableQuery = query;
  const [first] = Object.values(order ?? {});
  const terms: [key: Key, direction: string][] = [];
  if (first) {
    const name = columns?.[first.column ?? ""]?.name;
    const key = sortable.get(name);
    if (key === undefined) throw new Error(`The table can't be sorted by [${name}]`);
    terms.push([key, String(first.dir)]);
  }
  return {
    draw,
    whereLike,
    order: terms,
    limit: offset === undefined ? 0 : (limit ?? 0),
    offset: offset ?? 0,
  };
}

function pageOf({ draw, start, length, search }: TableQuery) {
  const whereLike = typeof search?.value === "string" ? search.value : "";
  const rows = wholeNumber(length);
  const limit = rows && Math.min(rows, PAGE_LIMIT);
  return { draw, limit, offset: wholeNumber(start), whereLike };
}
