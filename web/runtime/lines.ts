import { putOnBoard } from "./boards.ts";

/** A line at the foot of the window, for as long as something is amiss. There it moves nothing under a pointer. */
export class Line {
  readonly #element = document.createElement("div");

  constructor(look: "warning" | "error") {
    this.#element.className = `lasting-line is-${look}`;
  }

  get isShown(): boolean {
    return this.#element.isConnected;
  }

  show(...content: (Node | string)[]): void {
    this.#element.replaceChildren(...content);
    if (!this.isShown) putOnBoard("line-board", this.#element);
  }

  hide(): void {
    this.#element.remove();
  }
}
