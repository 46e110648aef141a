/** Buttons of class `j-close` close the dialog that they stand in. The browser takes care of focus and Escape. */
export function startDialogs(): void {
  document.addEventListener("click", ({ target }) => {
    (target as Element).closest(".j-close")?.closest("dialog")?.close();
  });
}

/** Whether the dialog has stayed open since: what is answered later may belong to an earlier opening. */
export function openingOf(dialog: HTMLDialogElement): () => boolean {
  let isOpen = dialog.open;
  const end = () => {
    isOpen = false;
  };
  dialog.addEventListener("close", end, { once: true });
  return () => isOpen;
}
