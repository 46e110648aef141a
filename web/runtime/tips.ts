/** A small text that stays beside its element, above everything else, dialogs included. */
class Bubble {
  readonly #element = document.createElement("div");
  #anchor?: Element;
  #frame = 0;

  constructor(className: string) {
    this.#element.className = className;
    this.#element.popover = "manual";
    this.#element.ariaHidden = "true";
  }

  show(anchor: Element, text: string): void {
    this.#element.textContent = text;
    this.#anchor = anchor;
    if (!this.#element.isConnected) document.body.append(this.#element);
    this.#element.showPopover();
    this.#follow();
  }

  isAt(element: Element): boolean {
    return this.#anchor === element;
  }

  hide(): void {
    this.#anchor = undefined;
    this.#element.remove();
  }

  /** The element moves when the page scrolls and when rows come in above it. */
  readonly #follow = () => {
    if (!this.#anchor) return;
    const anchor = this.#anchor.getBoundingClientRect();
    if (!anchor.width) {
      this.hide();
      return;
    }
    const { offsetWidth, offsetHeight, style } = this.#element;
    const left = anchor.left + anchor.width / 2 - offsetWidth / 2;
    const above = anchor.top - offsetHeight - 6;
    style.left = `${Math.max(8, Math.min(left, innerWidth - offsetWidth - 8))}px`;
    style.top = `${above < 8 ? anchor.bottom + 6 : above}px`;
    cancelAnimationFrame(this.#frame);
    this.#frame = requestAnimationFrame(this.#follow);
  };
}

/** Gives a help mark its description; without one the mark is hidden. */
export function settingsPopover(mark: Element, description: string | null | undefined): void {
  mark.classList.toggle("collapse", !description);
  mark.ariaLabel = description || null;
}

const tip = new Bubble("bubble is-tip");
const help = new Bubble("bubble is-help");

/** What `data-tip` says, or else the name of an icon button, which needs no second text. */
function showTip(element: Element): void {
  const text = element.getAttribute("data-tip") || element.ariaLabel;
  if (text) tip.show(element, text);
}

/** Gives a button another name, also where the old one is being shown. */
export function rename(button: Element, name: string): void {
  if (button.ariaLabel === name) return;
  button.ariaLabel = name;
  if (tip.isAt(button)) showTip(button);
}

/** Says beside an icon button what has come of its click. Once pointer or focus go elsewhere its name is the tip again. */
export function tell(button: HTMLElement, outcome: string): void {
  button.dataset.tip = outcome;
  showTip(button);
  const forget = () => {
    button.dataset.tip = "";
  };
  button.addEventListener("pointerleave", forget, { once: true });
  button.addEventListener("blur", forget, { once: true });
}

export function startTips(): void {
  document.addEventListener("pointerover", ({ target, pointerType }) => {
    const element = (target as Element).closest("[data-tip]");
    if (element && pointerType === "mouse") showTip(element);
    else tip.hide();
  });

  // What the click opens would lie under it.
  document.addEventListener("click", () => tip.hide(), { capture: true });

  document.addEventListener("focusin", ({ target }) => {
    const element = target as Element;
    if (element.matches(".form-help")) help.show(element, element.ariaLabel ?? "");
    if (element.matches("[data-tip]:focus-visible")) showTip(element);
  });

  document.addEventListener("focusout", () => {
    tip.hide();
    help.hide();
  });

  document.addEventListener("keydown", ({ key }) => {
    if (key === "Escape") tip.hide();
  });
}
