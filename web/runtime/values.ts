/*
 * Numbers, dates and times are replaced as a whole: what is typed next takes the place of the value, however the focus has
 * come to its field. Another click sets the caret.
 */

const VALUES =
  "[inputmode=decimal], [inputmode=numeric], [type=number], .flatpickr-input, .schedule-own input";

/** Where the focus has come since the pointer went down. */
let entered: EventTarget | null;

export function startSelectingValues(): void {
  document.addEventListener("pointerdown", () => (entered = null), { capture: true });
  document.addEventListener("focusin", ({ target }) => {
    entered = target;
    if (isValue(target)) target.select();
  });
  // The browser has set the caret after the focus. Whoever has drawn the pointer over a part wants that part.
  document.addEventListener("click", ({ target }) => {
    if (target === entered && isValue(target) && target.selectionStart === target.selectionEnd)
      target.select();
  });
}

function isValue(target: EventTarget | null): target is HTMLInputElement {
  return target instanceof HTMLInputElement && target.matches(VALUES);
}
