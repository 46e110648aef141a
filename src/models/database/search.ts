/*
 * A search heeds no letter case. Both databases do, at least outside the Latin alphabet, so its pattern has both forms of
 * each letter: "[иИ][вВ]".
 */

/** What a row is compared with, and how: in those that match, the text occurs. */
interface SearchPattern {
  comparator: "GLOB" | "~";
  pattern: string;
}

export function searchPattern(text: string, isSqlite: boolean): SearchPattern {
  const letters = (literal: (character: string) => string) =>
    Array.from(text, (character) => {
      const forms = formsOf(character);
      return forms.length > 1 ? `[${forms.join("")}]` : literal(character);
    }).join("");
  return isSqlite
    ? { comparator: "GLOB", pattern: `*${letters((character) => character.replace(/[*?[]/, "[$&]"))}*` }
    : { comparator: "~", pattern: letters((character) => character.replace(/[\\^$.*+?()[\]{}|]/, "\\$&")) };
}

/** "ß" becomes two letters in capitals, which would be two others in a pattern. Few people write the dots of "ё". */
function formsOf(character: string): string[] {
  if (/[её]/i.test(character)) return [..."еёЕЁ"];
  const forms = [character, character.toLowerCase(), character.toUpperCase()];
  return [...new Set(forms)].filter((form) => [...form].length === 1);
}
