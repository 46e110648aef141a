/*
 * Works out, without a browser, whether the two text colours keep enough contrast on a tinted
 * card. The stylesheet is cut into a light and a dark block, names reads the declarations of a
 * block, parse turns a value into numbers, and contrast blends tint and card before it compares
 * their luminance with that of the text.
 */
import { readFileSync } from "node:fs";
import { describe, expect, test } from "vitest";
import { colorEvent } from "../../src/core/vantel_event_info.ts";

type Colour = [red: number, green: number, blue: number, opacity: number];

const css = readFileSync("web/runtime/styles/colours.css", "utf8");
const [light = "", dark = ""] = css.split(':root[data-theme="dark"] {');

function names(block: string): Record<string, string> {
  // Stops at the first closing brace, so declarations of later rules stay out.
  const declared = block.slice(0, block.indexOf("}")).matchAll(/--([\w-]+): ([^;]+);/g);
  return Object.fromEntries([...declared].map(([, name, value]) => [name, value]));
}

function parse(text: string): Colour {
  if (text.startsWith("#")) {
    // Doubles short digits, so #1af becomes 11aaff.
    const digits = text.length === 4 ? text.slice(1).replace(/./g, "$&$&") : text.slice(1);
    const [red = 0, green = 0, blue = 0, opacity = 255] = (digits.match(/../g) ?? []).map((pair) =>
      Number.parseInt(pair, 16),
    );
    return [red, green, blue, opacity / 255];
  }
  // The fourth number counts as a percentage: rgb(255 0 0 / 12%) gives an opacity of 0.12.
  const [red = 0, green = 0, blue = 0, opacity = 100] = (text.match(/[\d.]+/g) ?? []).map(Number);
  return [red, green, blue, opacity / 100];
}

function luminance([red, green, blue]: Colour): number {
  const linear = (part: number) => (part <= 10 ? part / 3294 : ((part / 255 + 0.055) / 1.055) ** 2.4);
  return 0.2126 * linear(red) + 0.7152 * linear(green) + 0.0722 * linear(blue);
}

/** Of a text on a card whose row has a wash of the tint. */
function contrast(text: Colour, tint: Colour, card: Colour): number {
  // At an opacity of 0.1, a tint of 55 turns a card of 255 into 235.
  const [red, green, blue] = card.map((part, place) => part + ((tint[place] ?? 0) - part) * tint[3]);
  const [paler = 0, darker = 0] = [text, [red, green, blue, 1] as Colour]
    .map(luminance)
    .toSorted((a, b) => b - a);
  return (paler + 0.05) / (darker + 0.05);
}

// Dark values lie over the light ones, so a name that only the light block declares still counts.
describe.each([
  ["light", names(light), 1],
  ["dark", { ...names(light), ...names(dark) }, 0.55],
])("every text can be read on every row of the %s theme", (_theme, colours, strength) => {
  const card = parse(colours.surface ?? "");
  const tints = Object.entries(colours).filter(
    ([name, value]) => name.startsWith("tint-") && value.startsWith("rgb"),
  );
  const events = Object.entries(colorEvent).map(([name, value]): [string, Colour] => {
    const [red, green, blue, opacity] = parse(value);
    return [name, [red, green, blue, opacity * strength]];
  });

  test.each([...tints.map(([name, value]): [string, Colour] => [name, parse(value)]), ...events])(
    "%s",
    (_name, tint) => {
      for (const text of ["text", "muted"])
        expect(contrast(parse(colours[text] ?? ""), tint, card)).toBeGreaterThanOrEqual(4.5);
    },
  );
});
