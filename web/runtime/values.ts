/*
 * Numbers, dates and times are replaced as a whole: what is typed next takes the place of the value, however the focus has
 * come to its field. Another click sets the caret.
 */

const VALUES =
  "[inputmode=decimal], [inputmode=numeric], [type=number], .flatpickr-input, .schedule-own input";

/** Where the focus has come, until something is clicked or typed there. */
let entered: EventTarget | null;
/** What gets the focus back with the window. Whoever has looked something up elsewhere types on there. */
let kept: EventTarget | null;

export function startSelectingValues(): void {
  document.addEventListener("focusout", ({ target }) => {
    entered = null;
    kept = target === document.activeElement ? target : null;
  });
  document.addEventListener("focusin", ({ target }) => {
    if (target === kept) return;
    entered = target;
    if (isValue(target)) target.select();
  });
  document.addEventListener("input", () => (entered = null));
  // A value that had the focus before is selected already, and stays so. The arrows beside a number need the click.
  document.addEventListener("mousedown", (event) => {
    const { target } = event;
    if (target !== entered || !isValue(target) || target.type === "number") return;
    event.preventDefault();
    entered = null;
  });
  // Where the focus comes with a click, the browser sets the caret after it. Whoever has drawn the pointer over a part wants
  // that part.
  document.addEventListener("click", ({ target }) => {
    if (target !== entered) return;
    entered = null;
    if (isValue(target) && target.selectionStart === target.selectionEnd) target.select();
  });
}

function isValue(target: EventTarget | null): target is HTMLInputElement {
  return target instanceof HTMLInputElement && target.matches(VALUES);
}
