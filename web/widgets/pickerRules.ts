import {
  createTreeArr,
  type PickerRecord,
  RemovalParentalChild,
  type TreeObject,
  type TreeRecord,
} from "./trees.ts";

export interface Named {
  text: string;
  /** The whole of a text that is cut. It can be searched too. */
  fullText?: string;
  /** What stands in the text beside the name by which others go, too. */
  sharedName?: string;
}

/** Nobody has to type accents, capitals or brackets. */
const { compare } = new Intl.Collator("ru", { sensitivity: "base", ignorePunctuation: true });

/** Whether the whole name was typed. */
export function isNamed({ text, fullText = text, sharedName = fullText }: Named, typed: string): boolean {
  return compare(fullText, typed) === 0 || compare(sharedName, typed) === 0;
}

/** A whole name comes before longer ones, and these before others that have the same letters somewhere. */
export function closeness(choice: Named, typed: string): number {
  const { text, fullText = text } = choice;
  if (isNamed(choice, typed)) return 2;
  return compare(fullText.slice(0, typed.length), typed) === 0 ? 1 : 0;
}

/** Of all and of single ones the last chosen holds, and all where nothing is left. A list in order comes back itself. */
export function withoutRivals(value: string[], all: string): string[] {
  if (!value.length) return [all];
  if (value.length === 1 || !value.includes(all)) return value;
  return value.at(-1) === all ? [all] : value.filter((id) => id !== all);
}

/** What a picker may offer once these are chosen: whoever chooses a record has chosen all below it. */
export function treeChoices<T extends TreeRecord>(
  tree: TreeObject<T>,
  chosen: readonly string[],
): { offered: PickerRecord<T>[]; kept: string[] } {
  const offered = createTreeArr(0, 0, RemovalParentalChild(structuredClone(tree), chosen));
  const ids = new Set(offered.map(({ id }) => String(id)));
  return { offered, kept: chosen.filter((id) => ids.has(id)) };
}
