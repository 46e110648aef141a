/** Folds the menu behind its button wherever it doesn't fit on one line. */
export function startMenuFolding(): void {
  const frame = document.querySelector<HTMLElement>(".frame-top");
  const toggler = frame?.querySelector(".menu-toggler");
  if (!frame || !toggler) return;
  const open = (isOpen: boolean) => {
    frame.classList.toggle("is-open", isOpen);
    toggler.ariaExpanded = String(isOpen);
  };
  toggler.addEventListener("click", () => open(!frame.classList.contains("is-open")));
  document.addEventListener("click", ({ target }) => {
    if (!frame.contains(target as Node)) open(false);
  });
  const fold = () => {
    frame.classList.remove("is-folded");
    const lines = new Set(
      [...frame.querySelectorAll<HTMLElement>(".nav-item")].map((item) => item.offsetTop),
    );
    frame.classList.toggle("is-folded", lines.size > 1);
  };
  fold();
  addEventListener("resize", fold);
}
