import { groupBy } from "./groupBy.ts";

/** The rows of a tree as the pages take them: by their parents' ids, 0 at the top, and below each by position. */
export type ByParent<Row> = Record<number, Record<number, Row>>;

export function byParent<Row extends { parentId: number }>(rows: readonly Row[]): ByParent<Row> {
  const groups = groupBy(rows, ({ parentId }) => parentId);
  return Object.fromEntries(Array.from(groups, ([parentId, group]) => [parentId, { ...group }]));
}
