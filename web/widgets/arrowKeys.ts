/** Makes a list a single stop for the Tab key, however long it is. The arrow keys lead through its entries. */
export function startArrowKeys(list: HTMLElement, selector: string): void {
  const entries = () => [...list.querySelectorAll<HTMLElement>(selector)];
  list.addEventListener("focusin", ({ target }) => {
    for (const entry of entries()) entry.tabIndex = entry === target ? 0 : -1;
  });
  list.addEventListener("keydown", (event) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const place = entries().indexOf(event.target as HTMLElement);
    if (!step || place < 0) return;
    event.preventDefault();
    entries()[place + step]?.focus();
  });
}
