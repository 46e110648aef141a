import "./steps.css";
import { html, nothing, render } from "lit-html";
import { live } from "lit-html/directives/live.js";
import { unsafeHTML } from "lit-html/directives/unsafe-html.js";
import { find } from "../runtime/dom.ts";
import { focusFirstField } from "../runtime/forms.ts";
import { LANG_FILE } from "../runtime/language.ts";

interface Step {
  title: string;
  /** Stands above the fields until it's closed. A text of the dictionary, which may have markup of its own. */
  help?: string;
  /** Whether the step may be left. It says itself what is missing. */
  isDone?: () => boolean;
}

interface StepsSettings {
  steps: readonly Step[];
  /** The last button, which Enter presses too. */
  onSave: (button: HTMLElement) => unknown;
}

/**
 * A form that is filled in step by step. Each step is a `fieldset` of class `step`; the bar to choose one comes before
 * them, the buttons come behind.
 */
export class Steps {
  readonly #parts: HTMLElement[];
  readonly #bar = document.createElement("div");
  readonly #foot = document.createElement("div");
  /** Steps count from 1 on. */
  #current = 1;

  constructor(
    form: HTMLFormElement,
    private readonly settings: StepsSettings,
  ) {
    this.#parts = [...form.querySelectorAll<HTMLElement>("fieldset.step")];
    this.#bar.className = "steps-bar";
    this.#foot.className = "card-footer steps-foot";
    form.noValidate = true;
    form.prepend(this.#bar);
    form.append(this.#foot);
    for (const [place, part] of this.#parts.entries()) addHelp(part, settings.steps[place]?.help);
    form.addEventListener("submit", (event) => {
      event.preventDefault();
      if (this.#current === this.#parts.length) {
        if (event.submitter) settings.onSave(event.submitter);
      } else if (this.#isDone()) this.show(this.#current + 1);
    });
    this.#draw();
  }

  /**
   * Opens a step without asking whether the one before is done, with the focus in its first field. While its fields are
   * still to come, Enter leads on.
   */
  show(step: number): void {
    this.#current = step;
    this.#draw();
    const part = this.#parts[step - 1];
    if (!part || !focusFirstField(part)) find("[type=submit]", this.#foot).focus();
  }

  #isDone(): boolean {
    return this.settings.steps[this.#current - 1]?.isDone?.() ?? true;
  }

  /** The focus stays in the bar, so that arrow keys lead on. */
  #choose(step: number): void {
    if (this.#isDone()) this.#current = step;
    this.#draw();
  }

  #draw(): void {
    const last = this.#parts.length;
    for (const [place, part] of this.#parts.entries()) part.hidden = place !== this.#current - 1;
    const choice = ({ title }: Step, place: number) => html`
      <label class="radio-label steps-choice">
        <input
          type="radio"
          name="nav"
          value=${place + 1}
          .checked=${live(place + 1 === this.#current)}
          @change=${() => this.#choose(place + 1)}
        />
        ${title}
      </label>
    `;
    const { back, next, save } = LANG_FILE;
    const isLast = this.#current === last;
    render(this.settings.steps.map(choice), this.#bar);
    render(
      html`
        ${
          this.#current > 1
            ? html`<button class="btn" type="button" data-button="back" @click=${() => this.show(this.#current - 1)}>
                ${back}
              </button>`
            : nothing
        }
        <button class="btn btn-primary" type="submit" data-button=${isLast ? "save" : "next"}>
          ${isLast ? save : next}
        </button>
      `,
      this.#foot,
    );
  }
}

function addHelp(part: HTMLElement, help: string | undefined): void {
  if (!help) return;
  const box = document.createElement("div");
  box.className = "notice steps-help";
  part.prepend(box);
  const close = html`
    <button class="btn-close" type="button" aria-label=${LANG_FILE.close} @click=${() => box.remove()}></button>
  `;
  render(html`<div>${unsafeHTML(help)}</div>${close}`, box);
}
