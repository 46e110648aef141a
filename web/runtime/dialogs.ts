/** Buttons of class `j-close` close the dialog that they stand in. The browser takes care of focus and Escape. */
export function startDialogs(): void {
  document.addEventListener("click", ({ target }) => {
    (target as Element).closest(".j-close")?.closest("dialog")?.close();
  });
}
