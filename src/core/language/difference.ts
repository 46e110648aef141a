import { distance } from "fastest-levenshtein";
import type { LanguagePack } from "../LanguageClass.ts";

/**
 * How far a pack is from the built-in ones, text by text and each from the nearest; a text of its own counts as wholly
 * different.
 */
export function differenceInPercent(pack: LanguagePack, ...builtIn: LanguagePack[]): number {
  const known = builtIn.map((each) => new Map(texts(each)));
  const given = [...texts(pack)];
  if (given.length === 0) return 0;
  const alike = given.reduce(
    (sum, [path, text]) => sum + Math.max(...known.map((each) => similarity(text, each.get(path)))),
    0,
  );
  return ((given.length - alike) / given.length) * 100;
}

function* texts(pack: LanguagePack, prefix = ""): Generator<[path: string, text: string]> {
  for (const [key, value] of Object.entries(pack)) {
    if (typeof value === "object" && value !== null) yield* texts(value, `${prefix}${key}.`);
    else yield [prefix + key, String(value)];
  }
}

function similarity(text: string, builtIn: string | undefined): number {
  if (builtIn === undefined) return 0;
  const length = Math.max(text.length, builtIn.length);
  return length === 0 ? 1 : (length - distance(text.toLowerCase(), builtIn.toLowerCase())) / length;
}
