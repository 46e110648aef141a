import { freeButtons } from "../runtime/busy.ts";
import { isTyping, type Opening } from "../runtime/dialogs.ts";
import { LatestAnswer } from "../runtime/latest.ts";

/**
 * The list of a page and what takes its place, such as an editor: boxes that name their view in `data-view`. What an
 * opening has asked for counts until the next one, or until it is left.
 */
export class EditorView {
  readonly #openings = new LatestAnswer();
  #opener?: HTMLElement;
  #isShown = false;

  /** Begins an opening, before anything is asked for. The button that was clicked gets the focus back. */
  open(opener: HTMLElement): Opening {
    this.#opener = opener;
    this.#isShown = false;
    const isLast = this.#openings.open();
    const isOpen = () => {
      // Whoever types elsewhere by now has given up what is still to come, also for later.
      if (!this.#isShown && isTyping()) this.#openings.end();
      return isLast();
    };
    return { isOpen, close: this.close };
  }

  /** Shows the view, once everything is there that stands in it. */
  show(view = "editor"): void {
    this.#isShown = true;
    showView(view);
  }

  close = (): void => {
    this.#openings.end();
    for (const box of document.querySelectorAll('[data-view]:not([data-view="list"])')) freeButtons(box);
    showView("list");
    this.#opener?.focus();
  };
}

function showView(view: string): void {
  for (const box of document.querySelectorAll<HTMLElement>("[data-view]"))
    box.hidden = box.dataset.view !== view;
}
