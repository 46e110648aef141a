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

export function cookieOf({ headers }: Request, name: string): string | undefined {
  const start = `${name}=`;
  const cookie = headers.cookie?.split(/; */).find((pair) => pair.startsWith(start));
  return cookie?.slice(start.length);
}

export function hasBody({ headers }: Request): boolean {
  return "transfer-encoding" in headers || Number(headers["content-length"]) > 0;
}

interface TableQuery {
  draw?: unknown;
  start?: unknown;
  length?: unknown;
  search?: { value?: unknown };
  order?: Record<number, { column?: string; dir?: unknown } | undefined>;
  columns?: Record<string, { data?: unknown } | undefined>;
}

/**
 * The query of the browser's tables. `sortable` tells by which column of the database each one of theirs is sorted;
 * only the first sort column counts. `draw` goes back as it came: by it the table knows which request is answered.
 */
export function tableRequest(query: Request["query"], sortable: ReadonlyMap<unknown, string>) {
  const { draw, start, length, search, order, columns }: TableQuery = query;
  const { column = "", dir } = order?.[0] ?? {};
  const sortedBy = sortable.get(columns?.[column]?.data);
  const terms: [column: string, direction: string][] = sortedBy ? [[sortedBy, String(dir)]] : [];
  return {
    draw,
    limit: wholeNumber(length),
    offset: wholeNumber(start),
    order: terms,
    whereLike: typeof search?.value === "string" ? search.value : "",
  };
}
