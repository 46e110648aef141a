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

/** Runs one request of a button at a time, with its busy mark. */
export async function whileBusy<T>(button: HTMLElement, work: () => Promise<T>): Promise<T> {
  buttonLoader(button, "start");
  try {
    return await work();
  } finally {
    buttonLoader(button, "stop");
  }
}

export function startBusyButtons(): void {
  const swallow = (event: MouseEvent) => {
    const control = (event.target as Element).closest(
      '[aria-disabled="true"], [data-deletes], [type=submit]',
    );
    // After the first click of a double click something else may lie under the pointer: the next thing to delete, or
    // the "Save" of a form that has only just opened.
    if (!control || (!control.ariaDisabled && event.detail < 2)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  document.addEventListener("click", swallow, { capture: true });
  // Nor does such a click take the focus from the field of that form.
  document.addEventListener("mousedown", (event) => {
    if (event.detail > 1 && (event.target as Element).closest("[type=submit]")) event.preventDefault();
  });
}
