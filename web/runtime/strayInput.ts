/*
 * Clicks and keys that nobody means, or that would be lost. No other listener of the page hears of them:
 * - those on a button that is busy or off;
 * - the second click of a double click, where it would delete or ask for something once more, or hit what the first has
 *   brought there;
 * - what Enter does again while it is held down, but for new lines;
 * - those that change a form while it is being saved, for it closes afterwards.
 */

const UNAVAILABLE = '[aria-disabled="true"]';

/** The first click may have had its answer, and have brought the next thing to delete, or the next step, behind the button. */
const ONCE = "[data-deletes], [data-asks], [type=submit]";

const SAVED_FORM = ":is(form, [data-editor]):has([data-saves].btn-loading)";

/** Also the options of a picker, and the crosses of what is chosen in it. */
const CONTROLS = "a, button, input, select, textarea, summary, [role=option], [role=button]";

/** What the last single click, or the first of a double click, was on. */
let first: Element | null = null;

export function startInputGuard(): void {
  for (const type of ["keydown", "mousedown", "click"])
    document.addEventListener(type, dropStray, { capture: true });
  document.addEventListener("mousedown", followPointer, { capture: true });
}

function dropStray(event: Event): void {
  if (!changesSavedForm(event) && !isStrayClick(event) && !isHeldEnter(event)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

function changesSavedForm(event: Event): boolean {
  const field = (event.target as Element).closest("input, select, textarea, label, fieldset button");
  const isLeaving = event instanceof KeyboardEvent && ["Tab", "Escape"].includes(event.key);
  return !isLeaving && Boolean(field?.closest(SAVED_FORM));
}

function isStrayClick(event: Event): boolean {
  if (!(event instanceof MouseEvent) || event.type !== "click") return false;
  const element = event.target as Element;
  if (element.closest(UNAVAILABLE)) return true;
  return event.detail > 1 && (element.closest(ONCE) !== null || controlAt(event) !== first);
}

function isHeldEnter(event: Event): boolean {
  const isHeld = event instanceof KeyboardEvent && event.repeat && event.key === "Enter";
  return isHeld && !(event.target instanceof HTMLTextAreaElement);
}

/** A second click that hits something new doesn't take the focus there either. */
function followPointer(event: MouseEvent): void {
  if (event.detail < 2) first = controlAt(event);
  else if (controlAt(event) !== first) event.preventDefault();
}

/** A click on a label is one on its field, too. */
export function controlAt({ target }: MouseEvent): Element | null {
  const element = target as Element;
  return element.closest("label") ?? element.closest(CONTROLS);
}
