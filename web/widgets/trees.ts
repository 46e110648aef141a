import { trunc } from "../runtime/text.ts";

export interface TreeRecord {
  id: number;
  name?: string | null;
  parentId?: number | null;
}

/** The children of each record by their places, under the id of their parent; 0 is the parent of the top records. */
export type ParentMap<T> = Record<number, Record<number, T> | null | undefined>;

export interface TreeObject<T> {
  objectTree: ParentMap<T>;
  names: Record<number, string | null | undefined>;
  data: T[];
}

export type PickerRecord<T> = T & { name: string; breadcrumb: string };

function createTreeObject<T extends TreeRecord>(data: T[]): TreeObject<T> {
  const children = new Map<number, T[]>();
  const tree: TreeObject<T> = { objectTree: {}, names: {}, data };
  for (const record of data) {
    record.parentId ??= 0;
    const siblings = children.get(record.parentId);
    if (siblings) siblings.push(record);
    else children.set(record.parentId, [record]);
    tree.names[record.id] = record.name;
  }
  tree.objectTree = Object.fromEntries(children);
  return tree;
}

/** Cuts off what hangs below the chosen records. */
export function RemovalParentalChild<T>(
  tree: TreeObject<T>,
  chosen?: readonly (number | string)[],
): TreeObject<T> {
  for (const id of chosen ?? []) tree.objectTree[Number(id)] = null;
  return tree;
}

/** Lists a tree for a picker, indented, each record with the way that leads to it. Changes the records. */
function createTreeArr<T extends TreeRecord>(
  parentId: number,
  level: number,
  tree: TreeObject<T>,
  list: PickerRecord<T>[] = [],
  breadcrumb = "",
): PickerRecord<T>[] {
  for (const record of childrenOf(tree.objectTree, parentId)) {
    const name = trunc(record.name ?? "");
    const path = `${breadcrumb}->${name}`;
    list.push(Object.assign(record, { name: "-".repeat(level) + name, breadcrumb: path }));
    createTreeArr(record.id, level + 1, tree, list, path);
  }
  return list;
}

export function childrenOf<T>(map: ParentMap<T> | null | undefined, parentId: number): T[] {
  return Object.values(map?.[parentId] ?? {});
}

/** The tree without one record, and so without what hangs below it. */
export function withoutBranch<T extends TreeRecord>(map: ParentMap<T>, id: number): ParentMap<T> {
  const siblings = Object.keys(map).map((parentId) => [
    parentId,
    { ...childrenOf(map, Number(parentId)).filter((record) => record.id !== id) },
  ]);
  return Object.fromEntries(siblings);
}

// These two are known by names whose first letter is Cyrillic.
export {
  createTreeArr,
  createTreeArr as \u0421reateTreeArr,
  createTreeObject,
  createTreeObject as \u0421reateTreeObject,
};
