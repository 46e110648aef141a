/** An element that the markup of the page is sure to have. */
export function find<T extends Element = HTMLElement>(selector: string, root: ParentNode = document): T {
  const element = root.querySelector<T>(selector);
  if (!element) throw new Error(`The page has no ${selector}`);
  return element;
}

/** Handles the clicks of a button. Most handlers need the button itself, to mark it busy or to give it the focus back. */
export function onClick(button: HTMLElement, handle: (button: HTMLElement) => unknown): void {
  button.addEventListener("click", () => handle(button));
}
