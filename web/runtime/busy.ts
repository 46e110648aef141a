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

/** Gives a button the focus, also one that is off: it takes no clicks all the same. */
export function takeFocus(button: HTMLButtonElement | null): void {
  if (!button) return;
  button.disabled = false;
  button.focus();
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
  // However quick the answer is, a double click asks only once.
  button.dataset.asks = "";
  buttonLoader(button, "start");
  try {
    return await work();
  } finally {
    if (works.get(button) === work) buttonLoader(button, "stop");
  }
}

/** Runs a request after which the form of the button is closed, and until then keeps the form as it was sent. */
export function whileSaving<T>(button: HTMLElement, work: () => Promise<T>): Promise<T> {
  button.dataset.saves = "";
  return whileBusy(button, work);
}

/** A dialog or an editor that is left before the answer has come may serve the next record at once. */
export function freeButtons(box: Element): void {
  for (const button of box.querySelectorAll<HTMLElement>(".btn-loading")) {
    works.delete(button);
    buttonLoader(button, "stop");
  }
}
