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

export interface TableRequest<Column> {
  /** Goes back as it came: by it the table knows which request is answered. */
  draw: unknown;
  limit?: number;
  offset?: number;
  /** Empty for a table without a sort column; missing when the direction makes no sense. */
  order?: [Column, "ASC" | "DESC"][];
  whereLike: string;
}

interface TableQuery {
  draw?: unknown;
  start?: unknown;
  length?: unknown;
  search?: { value?: unknown };
  order?: Record<number, { column?: string; dir?: unknown } | undefined>;
  columns?: Record<string, { data?: unknown } | undefined>;
}

/** The query of the browser's tables. `columns` tells by which column of the database each one of theirs is sorted. */
export function tableRequest<Column>(
  query: Request["query"],
  columns: ReadonlyMap<unknown, Column>,
): TableRequest<Column> {
  const { draw, start, length, search, order, columns: shown }: TableQuery = query;
  const { column, dir } = order?.[0] ?? {};
  const sortedBy = columns.get(shown?.[column ?? ""]?.data);
  const direction = String(dir).toUpperCase();
  const isDirection = direction === "ASC" || direction === "DESC";
  return {
    draw,
    limit: wholeNumber(length),
    offset: wholeNumber(start),
    order: sortedBy === undefined ? [] : isDirection ? [[sortedBy, direction]] : undefined,
    whereLike: typeof search?.value === "string" ? search.value : "",
  };
}
