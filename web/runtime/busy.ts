/**
 * Marks a button whose request is under way. It takes no clicks meanwhile, but keeps the focus, which it would lose by
 * being disabled, and leaves `disabled` to whoever draws it.
 */
export function buttonLoader(button: HTMLElement, action: "start" | "stop"): void {
  const isBusy = action === "start";
  button.classList.toggle("btn-loading", isBusy);
  if (isBusy) button.ariaDisabled = "true";
  else button.removeAttribute("aria-disabled");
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
  const swallow = (event: Event) => {
    if (!(event.target as Element).closest(".btn-loading")) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  document.addEventListener("click", swallow, { capture: true });
}
