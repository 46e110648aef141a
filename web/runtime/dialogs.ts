/** Buttons of class `j-close` close the dialog that they stand in. The browser takes care of focus and Escape. */
document.addEventListener("click", ({ target }) => {
  (target as Element).closest(".j-close")?.closest("dialog")?.close();
});
