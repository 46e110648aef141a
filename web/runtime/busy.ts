/**
 * Marks a button whose request is under way. It takes no clicks meanwhile, but keeps the focus, which it would lose by
 * being disabled, and leaves `disabled` to whoever draws it.
 */
export function buttonLoader(button: HTMLElement, action: "start" | "stop"): void {
  button.classList.toggle("btn-loading", action === "start");
  markUnavailable(button);
}

/** Switches a control off or on. One that has the focus would lose it by being disabled: it only takes no clicks. */
export function switchOff(control: HTMLButtonElement | HTMLInputElement, isOff: boolean): void {
  control.disabled = isOff && !control.matches(":focus");
  control.classList.toggle("disabled", isOff);
  markUnavailable(control);
}

function markUnavailable(control: HTMLElement): void {
  control.ariaDisabled = control.matches(".btn-loading, .disabled") ? "true" : null;
}

/** Dims a box whose content is being loaded. */
export function boxLoader(box: Element, action: "start" | "stop"): void {
  for (const dimmer of box.querySelectorAll(".dimmer")) dimmer.classList.toggle("active", action === "start");
}

/** What each button is busy with. */
const works = new WeakMap<Element, unknown>();

/** Runs one request of a button at a time, with its busy mark. */
export async function whileBusy<T>(button: HTMLElement, work: () => Promise<T>): Promise<T> {
  works.set(button, work);
  buttonLoader(button, "start");
  try {
    return await work();
  } finally {
    if (works.get(button) === work) buttonLoader(button, "stop");
  }
}

/** Does the same for a request after which the form of the button is closed. */
export function whileSaving<T>(button: HTMLElement, work: () => Promise<T>): Promise<T> {
  button.dataset.saves = "";
  return whileBusy(button, work);
}

const SAVED_FORM = ":is(form, [data-editor]):has([data-saves].btn-loading)";

/** What is changed in a form after it was sent would be lost when it closes. */
function keepSaved(event: Event): void {
  const field = (event.target as Element).closest("input, select, textarea, label, fieldset button");
  const isLeaving = event instanceof KeyboardEvent && ["Tab", "Escape"].includes(event.key);
  if (isLeaving || !field?.closest(SAVED_FORM)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** A dialog or an editor that is left before the answer has come may serve the next record at once. */
export function freeButtons(box: Element): void {
  for (const button of box.querySelectorAll<HTMLElement>(".btn-loading")) {
    works.delete(button);
    buttonLoader(button, "stop");
  }
}

/** A click on a label is one on its field, too. */
function controlAt({ target }: MouseEvent): Element | null {
  const element = target as Element;
  return element.closest("label") ?? element.closest("a, button, input, select, textarea, summary");
}

/** Keeps clicks off what is busy, and the second click of a double click off what the first has brought there. */
export function startBusyButtons(): void {
  for (const type of ["keydown", "mousedown", "click"])
    document.addEventListener(type, keepSaved, { capture: true });
  let first: Element | null = null;
  /** A form that has only just opened may lie under the pointer. */
  const isStray = (event: MouseEvent) => event.detail > 1 && controlAt(event) !== first;
  const swallow = (event: MouseEvent) => {
    const control = (event.target as Element).closest(
      '[aria-disabled="true"], [data-deletes], [type=submit]',
    );
    // It may also be the next thing to delete, or the next step, behind the same button.
    if (!(control && (control.ariaDisabled || event.detail > 1)) && !isStray(event)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  document.addEventListener("click", swallow, { capture: true });
  // Nor does such a click take the focus from the field of that form.
  document.addEventListener(
    "mousedown",
    (event) => {
      if (event.detail < 2) first = controlAt(event);
      else if (isStray(event)) event.preventDefault();
    },
    { capture: true },
  );
}
