import { groupBy } from "../../utils/groupBy.ts";

interface Node {
  id: number;
  /** 0 or null at the top. */
  parentId: number | null;
}

/** These rows of a tree and all below them, generation by generation. 0 stands above them all. */
export function subtreeIds(tree: readonly Node[], roots: readonly number[]): number[] {
  const children = groupBy(tree, ({ parentId }) => parentId ?? 0);
  const ids = new Set(roots);
  for (const id of ids) for (const child of children.get(id) ?? []) ids.add(child.id);
  return [...ids];
}
