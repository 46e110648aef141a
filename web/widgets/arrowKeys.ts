/**
 * Makes a list a single stop for the Tab key, however long it is. The arrow keys lead through its entries, and Tab goes on
 * to the buttons that stand in the row of one.
 */
export function startArrowKeys(list: HTMLElement, selector: string, row = selector): void {
  const entries = () => [...list.querySelectorAll<HTMLElement>(selector)];
  list.addEventListener("focusin", ({ target }) => {
    const current = (target as Element).closest(row);
    for (const control of list.querySelectorAll<HTMLElement>(`${selector}, button`))
      control.tabIndex = control.closest(row) === current ? 0 : -1;
  });
  list.addEventListener("keydown", (event) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const place = entries().indexOf(event.target as HTMLElement);
    if (!step || place < 0) return;
    event.preventDefault();
    entries()[place + step]?.focus();
  });
}
