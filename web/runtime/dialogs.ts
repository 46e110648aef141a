import { freeButtons } from "./busy.ts";

/** One opening of a dialog, a card or an editor. What comes later may belong to the next one. */
export interface Opening {
  isOpen: () => boolean;
  close: () => void;
}

/**
 * Buttons of class `j-close` close the dialog that they stand in. The browser takes care of focus and Escape. A dialog
 * that was closed raises "closed" at once. The browser's own "close" waits for the next frame, when somebody may have
 * opened it again.
 */
export function startDialogs(): void {
  new MutationObserver((changes) => {
    for (const { target, oldValue } of changes)
      if (target instanceof HTMLDialogElement && oldValue !== null)
        target.dispatchEvent(new Event("closed", { bubbles: true }));
  }).observe(document, { subtree: true, attributeFilter: ["open"], attributeOldValue: true });
  document.addEventListener("click", ({ target }) => {
    (target as Element).closest(".j-close")?.closest("dialog")?.close();
  });
  document.addEventListener("closed", ({ target }) => freeButtons(target as Element));
}

/** Whether somebody types or has a dialog open. What opens late would take the keys from there. */
export function isTyping(): boolean {
  const field = 'input:not([type="radio"], [type="checkbox"]), textarea, dialog[open]';
  return Boolean(document.activeElement?.closest(field));
}

/** Opens a dialog before its content is here, so that nothing else can be opened meanwhile. A failure closes it. */
export async function openWhile(dialog: HTMLDialogElement, load: Promise<boolean>): Promise<void> {
  dialog.showModal();
  const { isOpen, close } = openingOf(dialog);
  if (!(await load) && isOpen()) close();
}

export function openingOf(dialog: HTMLDialogElement): Opening {
  let isOpen = dialog.open;
  const end = () => {
    isOpen = false;
  };
  dialog.addEventListener("closed", end, { once: true });
  return { isOpen: () => isOpen, close: () => dialog.close() };
}
