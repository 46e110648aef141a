/**
 * Colour swatches: radio buttons in a box that names, in `data-color-box`, the colour field that it serves. A swatch
 * fills the field, and the field checks the swatch of its colour.
 */
export function startSwatches(): void {
  document.addEventListener("change", ({ target }) => {
    if (!(target instanceof HTMLInputElement)) return;
    const box = target.closest<HTMLElement>("[data-color-box]");
    const field =
      box && document.querySelector<HTMLInputElement>(`[data-color-input="${box.dataset.colorBox}"]`);
    if (field) field.value = hexOf(target.value);
    else if (target.dataset.colorInput !== undefined) check(rgbOf(target.value));
  });
  document.addEventListener("click", ({ target }) => {
    if (target instanceof HTMLInputElement && target.dataset.colorInput !== undefined)
      check(rgbOf(target.value));
  });
}

/**
 * "rgb(69, 170, 242)" as colour fields take it, which may stand so already. Whatever else stands in a stored colour would
 * become a style of the page: none gets into a style but by this.
 */
export function hexOf(rgb: string): string {
  if (/^#[\da-f]{6}$/i.test(rgb)) return rgb;
  return `#${(rgb.match(/\d+/g) ?? []).map((part) => Number(part).toString(16).padStart(2, "0")).join("")}`;
}

export function rgbOf(hex: string): string {
  return `rgb(${[1, 3, 5].map((place) => Number.parseInt(hex.slice(place, place + 2), 16)).join(", ")})`;
}

function check(colour: string): void {
  for (const swatch of document.querySelectorAll<HTMLInputElement>('[data-color-box] [name="color"]'))
    swatch.checked = swatch.value === colour;
}
