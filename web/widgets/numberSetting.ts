/*
 * Edits one numeric setting in a small form and sends it to the server. The field holds the
 * setting divided by `unit`, and `#typed` multiplies it back, so `#saved` and what is sent are
 * both in the server's measure. `show` has to supply the server's value first; after that, input
 * is compared with `#saved` to decide whether the button can be used.
 */
import "./numberSetting.css";
import { html, render } from "lit-html";
import type { SettingName } from "../../src/core/settings.ts";
import { switchOff } from "../runtime/busy.ts";
import { find } from "../runtime/dom.ts";
import { markField, Refusal } from "../runtime/forms.ts";
import { LANG_FILE } from "../runtime/language.ts";
import { ShowMessage } from "../runtime/messages.ts";
import { wholeNumber } from "../runtime/readers.ts";
import { controlName, putSystemSettings } from "./systemSettings.ts";

export interface NumberOptions {
  /**
   * Both bounds apply to the number in the field, before it's multiplied by `unit`. Without this
   * one, 0 is the lowest.
   */
  lowest?: number;
  highest: number;
  /** How much of the setting a one in the field stands for. */
  unit?: number;
  unitName?: string;
}

/** A number among the settings, with the button that saves it. Its label stands outside. */
export class NumberSetting {
  /** The value that the server has. */
  #saved?: number;

  constructor(
    private readonly box: HTMLElement,
    private readonly setting: SettingName,
    private readonly options: NumberOptions,
  ) {
    const name = controlName(setting);
    const save = (event: SubmitEvent) => {
      event.preventDefault();
      void this.save();
    };
    // Runs on "change", so that a half-typed number isn't marked at every key.
    const tellFault = () => {
      const typed = this.#typed;
      if (typed instanceof Refusal) markField(this.#field, typed.reason);
    };
    const form = html`
      <form class="number-setting" novalidate @submit=${save}>
        <input
          class="form-control"
          id=${name}
          name=${name}
          inputmode="numeric"
          autocomplete="off"
          @input=${() => this.#offerSaving()}
          @change=${tellFault}
        />
        <span>${options.unitName}</span>
        <button class="btn btn-icon" type="submit" aria-label=${LANG_FILE.save} data-tip disabled>
          <i class="fe fe-save"></i>
        </button>
      </form>
    `;
    render(form, box);
  }

  show(value: number): void {
    this.#saved = value;
    // With a `unit` of 1000, a setting of 5000 is shown as 5, and typing 6 saves 6000.
    this.#field.value = String(value / this.#unit);
    this.#offerSaving();
  }

  /** True once the server has what the field holds. */
  async save(): Promise<boolean> {
    const typed = this.#typed;
    // Other code can call `save` while the button is off, so the field is checked here again.
    if (typed instanceof Refusal) {
      ShowMessage("error", "ERROR_VLIDATION");
      markField(this.#field, typed.reason);
      this.#field.focus();
      return false;
    }
    // Also what is unchanged here: somebody else may have changed it since.
    const telling = typed === this.#saved ? { message: null } : { button: this.#button };
    const isSaved = await putSystemSettings({ [this.setting]: typed }, telling);
    // Stores what was sent, not what the field holds by now: if the user typed on during the
    // request, the button stays available. After a failure the old value remains, so that a change
    // can be sent again.
    if (isSaved) this.#saved = typed;
    this.#offerSaving();
    return isSaved;
  }

  get #field(): HTMLInputElement {
    return find("input", this.box);
  }

  get #button(): HTMLButtonElement {
    return find("button", this.box);
  }

  get #unit(): number {
    return this.options.unit ?? 1;
  }

  get #typed(): number | Refusal {
    const { lowest = 0, highest } = this.options;
    const number = wholeNumber(lowest, highest)(this.#field.value);
    return number instanceof Refusal ? number : number * this.#unit;
  }

  #offerSaving(): void {
    const typed = this.#typed;
    switchOff(this.#button, typed instanceof Refusal || typed === this.#saved);
  }
}
