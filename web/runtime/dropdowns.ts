const HOVER_MS = 100;
const OPEN = "is-open";

/**
 * Boxes of class `dropdown`, whose first button or link opens what follows it: by click and Enter, and in the main menu
 * by pointing too. Escape, a click elsewhere and leaving with the keyboard close them.
 */
export function startDropdowns(): void {
  document.addEventListener("click", ({ target }) => {
    const box = boxOf(target);
    const isOpener = box?.firstElementChild?.contains(target as Node);
    const wasPinned = box?.dataset.pinned !== undefined;
    closeAllBut(box);
    if (box && isOpener) toggle(box, !wasPinned, true);
  });
  document.addEventListener("keydown", ({ key, target }) => {
    const box = boxOf(target);
    if (key !== "Escape" || !box?.classList.contains(OPEN)) return;
    toggle(box, false);
    (box.firstElementChild as HTMLElement).focus();
  });
  document.addEventListener("focusin", ({ target }) => closeAllBut(boxOf(target)));
}

export function openMenuByPointing(): void {
  for (const box of document.querySelectorAll<HTMLElement>("#headerMenuCollapse .dropdown"))
    openByPointing(box);
}

function openByPointing(box: HTMLElement): void {
  let timer = 0;
  const later = (isOpen: boolean) => (event: PointerEvent) => {
    clearTimeout(timer);
    // In a folded menu it would push the next entries away from the pointer.
    const isAlone = event.pointerType === "mouse" && !box.closest(".is-folded");
    if (!isAlone || box.dataset.pinned !== undefined) return;
    timer = window.setTimeout(() => toggle(box, isOpen), HOVER_MS);
  };
  box.addEventListener("pointerenter", later(true));
  box.addEventListener("pointerleave", later(false));
}

/** A click pins the box, so that it doesn't close again under a pointer that has just opened it. */
function toggle(box: HTMLElement, isOpen: boolean, isPinned = false): void {
  box.classList.toggle(OPEN, isOpen);
  box.firstElementChild?.setAttribute("aria-expanded", String(isOpen));
  if (isOpen && isPinned) box.dataset.pinned = "";
  else delete box.dataset.pinned;
}

function closeAllBut(kept: HTMLElement | null): void {
  for (const box of document.querySelectorAll<HTMLElement>(`.dropdown.${OPEN}`))
    if (box !== kept) toggle(box, false);
}

function boxOf(target: EventTarget | null): HTMLElement | null {
  return target instanceof Element ? target.closest(".dropdown") : null;
}
