import { putOnBoard } from "./boards.ts";

/** A line at the foot of the window, for as long as something is amiss. There it moves nothing under a pointer. */
export class Line {
  #element?: HTMLElement;

  constructor(private readonly look: "warning" | "error") {}

  get isShown(): boolean {
    return this.#element !== undefined;
  }

  show(...content: (Node | string)[]): void {
    this.hide();
    this.#element = document.createElement("div");
    this.#element.className = `lasting-line is-${this.look}`;
    this.#element.append(...content);
    putOnBoard("line-board", this.#element);
    makeRoom();
  }

  /** Every answer of the server hides a line, which mostly isn't there. */
  hide(): void {
    if (!this.#element) return;
    this.#element.remove();
    this.#element = undefined;
    makeRoom();
  }
}

/** What stays at the foot of the window itself, such as "Save" of a long form, stands above the lines. */
function makeRoom(): void {
  const height = document.querySelector<HTMLElement>(".line-board")?.offsetHeight ?? 0;
  document.documentElement.style.setProperty("--lines-height", `${height}px`);
}
