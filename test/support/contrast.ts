import type { Page } from "playwright-core";

/** In the page: how much the colour of each text differs from what is painted behind it, the least first. */
const contrasts = `(selector) => {
  const canvas = document.createElement("canvas").getContext("2d", { willReadFrequently: true });
  const paint = (colours) => {
    canvas.clearRect(0, 0, 1, 1);
    for (const colour of colours) {
      canvas.fillStyle = colour;
      canvas.fillRect(0, 0, 1, 1);
    }
    const light = (value) => (value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4);
    const [red, green, blue] = Array.from(canvas.getImageData(0, 0, 1, 1).data, (value) => light(value / 255));
    return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
  };
  const backgrounds = (element) =>
    element ? [...backgrounds(element.parentElement), getComputedStyle(element).backgroundColor] : ["white"];
  const hasText = (element) => [...element.childNodes].some((node) => node.nodeType === 3 && node.data.trim());
  return [...document.querySelectorAll(selector)]
    .filter((element) => element.checkVisibility() && hasText(element))
    .map((element) => {
      const behind = backgrounds(element);
      const [dark, bright] = [paint(behind), paint([...behind, getComputedStyle(element).color])].sort((a, b) => a - b);
      return { contrast: (bright + 0.05) / (dark + 0.05), text: element.textContent.trim() };
    })
    .sort((a, b) => a.contrast - b.contrast);
}`;

/** The texts that are hard to read. */
export async function faintTexts(page: Page, selector: string): Promise<unknown[]> {
  const texts = (await page.evaluate(`(${contrasts})(${JSON.stringify(selector)})`)) as {
    contrast: number;
  }[];
  if (!texts.length) throw new Error(`No text in ${selector}`);
  return texts.filter(({ contrast }) => contrast < 4.5);
}
