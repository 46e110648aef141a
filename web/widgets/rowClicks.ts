/** Whatever lists records and knows which one an element belongs to. */
interface Rows<Row> {
  rowOf(element: Element): Row | undefined;
}

/** Handles the buttons of a class in the rows of a list, with the record that their row shows at the click. */
export function onRowClick<Row, Control extends HTMLElement>(
  box: HTMLElement,
  list: Rows<Row>,
  button: string,
  handle: (row: Row, control: Control) => unknown,
): void {
  box.addEventListener("click", ({ target }) => {
    const clicked = (target as Element).closest<Control>(`.${button}`);
    const row = clicked && list.rowOf(clicked);
    if (row) handle(row, clicked);
  });
}
