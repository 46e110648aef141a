import {
  createTreeArr,
  type PickerRecord,
  RemovalParentalChild,
  type TreeObject,
  type TreeRecord,
} from "./trees.ts";

const sameLetters = new Intl.Collator(undefined, { sensitivity: "accent" });
const alikeLetters = new Intl.Collator(undefined, { sensitivity: "base" });

/** The choices whose whole text was typed. Accents may be left out unless they make the difference. */
export function named<T extends { text: string; fullText?: string }>(
  choices: readonly T[],
  typed: string,
): T[] {
  const among = ({ compare }: Intl.Collator) =>
    typed ? choices.filter(({ text, fullText = text }) => compare(fullText.trim(), typed) === 0) : [];
  const same = among(sameLetters);
  return same.length ? same : among(alikeLetters);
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
