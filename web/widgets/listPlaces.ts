/**
 * Draws a list anew whose entries have the ids of their records in `data-id`. Somebody may be about to click on one:
 * where another has gone, a gap keeps the next ones in their places until the pointer leaves the list.
 */
export function drawAroundPointer(list: HTMLElement, draw: () => void): void {
  const entries = [...list.querySelectorAll<HTMLElement>("[data-id]")];
  const pointed = entries.findLastIndex((entry) => entry.matches(":hover"));
  const near = pointed < 0 ? [] : entries.slice(pointed, pointed + 2);
  const places = near.map((entry) => ({ id: entry.dataset.id, top: entry.getBoundingClientRect().top }));
  draw();
  for (const { id, top } of places) {
    const entry = list.querySelector<HTMLElement>(`[data-id="${id}"]`);
    if (!entry) continue;
    const gap = top - entry.getBoundingClientRect().top;
    if (gap > 0) leaveGap(list, entry, gap);
    return;
  }
}

function leaveGap(list: HTMLElement, { style }: HTMLElement, height: number): void {
  style.marginTop = `${(Number.parseFloat(style.marginTop) || 0) + height}px`;
  list.addEventListener("mouseleave", () => style.removeProperty("margin-top"), { once: true });
}
