import type { Page } from "playwright-core";

const LEAST = 4.5;

type Colour = [red: number, green: number, blue: number, opacity?: number];

interface Text {
  text: string;
  /** The page's own colour, those that lie upon it, and that of the text. */
  colours: string[];
}

/** Runs in the page. */
const textsWithColours = `(elements) => elements
  .flatMap((element) => [element, ...element.querySelectorAll("*")])
  .filter((element) => [...element.childNodes].some((node) => node.nodeType === 3 && node.data.trim()))
  .map((element) => {
    const colours = [getComputedStyle(element).color];
    for (let behind = element; behind; behind = behind.parentElement)
      colours.unshift(getComputedStyle(behind).backgroundColor);
    return { text: element.textContent.trim(), colours };
  })`;

/** The texts in the chosen elements that are hard to tell from what lies behind them. */
export async function faintTexts(page: Page, selector: string): Promise<string[]> {
  const script = `(${textsWithColours})([...document.querySelectorAll(${JSON.stringify(selector)})])`;
  const texts = await page.evaluate<Text[]>(script);
  return texts.filter((text) => contrast(text) < LEAST).map(({ text }) => text);
}

function contrast({ colours }: Text): number {
  const layers = colours.map((colour) => (colour.match(/[\d.]+/g) ?? []).map(Number) as Colour);
  const [darker = 0, lighter = 0] = [layers.slice(0, -1), layers]
    .map((seen) => luminance(seen.reduce(blend)))
    .sort();
  return (lighter + 0.05) / (darker + 0.05);
}

function blend(below: Colour, [red, green, blue, opacity = 1]: Colour): Colour {
  const mix = (under: number, over: number) => under + (over - under) * opacity;
  return [mix(below[0], red), mix(below[1], green), mix(below[2], blue)];
}

function luminance(colour: Colour): number {
  const [red = 0, green = 0, blue = 0] = colour.map((value = 0) => {
    const part = value / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}
