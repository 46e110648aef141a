import { whileSaving } from "./busy.ts";
import type { Opening } from "./dialogs.ts";

/* What a form needs may come after whoever fills it in. */

/** Asks once for all who want to know at the same time. */
export function together<T>(ask: () => Promise<T>): () => Promise<T> {
  let asked: Promise<T> | undefined;
  return () => {
    asked ??= ask().finally(() => {
      asked = undefined;
    });
    return asked;
  };
}

/** Has the sending of a form wait for what is still to come. Answers whether the form is open by then. */
export async function waitFor(
  arrival: Promise<unknown> | undefined,
  button: HTMLElement,
  opening: Opening,
): Promise<boolean> {
  if (arrival) await whileSaving(button, () => arrival);
  return opening.isOpen();
}
