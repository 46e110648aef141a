/**
 * Buttons with `data-toggle="card-collapse"` leave only the head of their card, those with "card-fullscreen" give it all
 * the room below the header.
 */
export function startCards(): void {
  document.addEventListener("click", ({ target }) => {
    const enlarger = (target as Element).closest('[data-toggle="card-fullscreen"]');
    if (enlarger) enlarge(enlarger);
    const toggle = (target as Element).closest('[data-toggle="card-collapse"]');
    if (toggle) toggleCard(toggle);
  });
}

export function toggleCard(toggle: Element): void {
  const isCollapsed = toggle.closest(".card")?.classList.toggle("card-collapsed");
  toggle.ariaExpanded = String(!isCollapsed);
}

function enlarge(toggle: Element): void {
  const card = toggle.closest<HTMLElement>(".card");
  const isLarge = card?.classList.toggle("card-fullscreen");
  const header = document.querySelector<HTMLElement>(".frame-top");
  card?.style.setProperty("--header-height", `${header?.offsetHeight ?? 0}px`);
  toggle.ariaPressed = String(isLarge);
  // The head alone needs no room.
  if (isLarge && card?.matches(".card-collapsed"))
    card.querySelector<HTMLElement>('[data-toggle$="collapse"]')?.click();
}
