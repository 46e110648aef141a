type Direction = "asc" | "desc";

/** Which page of which records a table shows. */
export interface TableView {
  start: number;
  length: number;
  /** The place of the sort column. */
  column: number;
  direction: Direction;
  search: string;
}

/** What the server answers, bare or inside the envelope's data. */
export interface TableReply<Row> {
  recordsTotal: number;
  recordsFiltered: number;
  data: Row[];
  /** The request's start and length, where a route sends them back. */
  offset?: string | number;
  limit?: string | number;
}

/** The address of a page of records, in the bracketed form that all table routes read. */
export function tableAddress(
  url: string,
  draw: number,
  { start, length, column, direction, search }: TableView,
  columns: readonly { name: string; data?: string }[],
): string {
  const fields: [string, string | number][] = [
    ["draw", draw],
    ["start", start],
    ["length", length],
    ["search[value]", search],
    ["order[0][column]", column],
    ["order[0][dir]", direction],
    ...columns.flatMap(({ name, data = name }, place): [string, string][] => [
      [`columns[${place}][data]`, data],
      [`columns[${place}][name]`, name],
    ]),
  ];
  const query = fields.map(([name, value]) => `${name}=${encodeURIComponent(value)}`).join("&");
  return `${url}${url.includes("?") ? "&" : "?"}${query}`;
}

/** The fresh records, but each one that hasn't changed is the object that it was before. */
export function keepUnchanged<Row>(
  known: readonly Row[],
  fresh: readonly Row[],
  key: (row: Row) => unknown,
): readonly Row[] {
  const before = new Map(known.map((row) => [key(row), row]));
  return fresh.map((row) => {
    const old = before.get(key(row));
    return old && JSON.stringify(old) === JSON.stringify(row) ? old : row;
  });
}

/** Where a table that ran out of records at `start` finds the last ones. */
export function lastStart(records: number, length: number): number {
  return Math.max(0, Math.ceil(records / length) - 1) * length;
}

/** The numbers of at most five pages around the shown one. */
export function pagesAround(page: number, pages: number): number[] {
  const first = Math.max(0, Math.min(page - 2, pages - 5));
  return Array.from({ length: Math.min(5, pages) }, (_, place) => first + place);
}
