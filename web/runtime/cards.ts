/** Buttons with `data-toggle="card-collapse"` leave only the head of their card. */
export function startCards(): void {
  document.addEventListener("click", ({ target }) => {
    const toggle = (target as Element).closest('[data-toggle="card-collapse"]');
    const isCollapsed = toggle?.closest(".card")?.classList.toggle("card-collapsed");
    if (toggle) toggle.ariaExpanded = String(!isCollapsed);
  });
}
