import "./cardNumberFields.css";
import { html } from "lit-html";
import type { CardType, StoredCard } from "../../src/routes/mangment/identifiersController.ts";
import { together, waitFor } from "../runtime/arrivals.ts";
import type { Opening } from "../runtime/dialogs.ts";
import { find } from "../runtime/dom.ts";
import { LANG_FILE, textUnder } from "../runtime/language.ts";
import { getList } from "../runtime/requests.ts";
import { ChangeMaskIdentifierInput, cardNumber } from "./cardEntry.ts";
import { getIdentifierNumberAllFormat } from "./cardNumbers.ts";
import { UsbReader } from "./usbReader.ts";

/** The form of numbers that a page starts with. */
const FIRST_FORM = "EM_MARINE";

/** The reader on the desk leaves codes to the keyboard. */
const formsOfReader = ["EM_MARINE", "DALLAS", "DECIMAL"];

/** The fields of `CardNumberFields`. A browser plug-in knows them by their ids, and the hidden button by its class. */
export function cardNumberTemplate() {
  const { numberCard, cardType } = LANG_FILE.identifierModal;
  return html`
    <div class="card-number-fields">
      <div>
        <label class="form-label required" for="application_card_xcode">${numberCard}</label>
        <div class="card-number-field">
          <input id="application_card_xcode" class="form-control" name="number" autocomplete="off" spellcheck="false" />
          <button class="btn btn-icon" type="button" name="btnExtReader" data-tip><i class="fe fe-usb"></i></button>
          <button class="j-extensions-btn" type="button" hidden></button>
        </div>
      </div>
      <label>
        <span class="form-label">${cardType}</span>
        <select id="application_card_cardtype" class="form-select" name="card-type"></select>
      </label>
    </div>
  `;
}

/** The number of a card, typed in one of several forms or taken from the reader on the desk. */
export class CardNumberFields {
  readonly #number: HTMLInputElement;
  readonly #types: HTMLSelectElement;
  readonly #reader: UsbReader;
  /** The card that is shown; none while the number of a new one is asked for. */
  #card?: StoredCard;

  constructor(box: HTMLElement) {
    this.#number = find("[name=number]", box);
    this.#types = find("[name=card-type]", box);
    this.#types.addEventListener("change", () => this.#changeForm());
    this.#reader = new UsbReader(find("[name=btnExtReader]", box), (card) => {
      if (formsOfReader.includes(this.#form))
        this.#write(textUnder(getIdentifierNumberAllFormat(card), this.#form));
    });
    const plugIn = find(".j-extensions-btn", box);
    plugIn.addEventListener("click", () => this.#write(plugIn.getAttribute("setvalue") ?? undefined));
    this.#changeForm();
    this.start();
  }

  /** Reads the number for a form. */
  read = cardNumber(() => this.#form);

  get typeId(): string {
    return this.#types.value;
  }

  /** Looks at each opening for what was missing before: the reader, and the types of cards. */
  start(): void {
    void this.#reader.start();
    if (!this.#hasTypes) void this.#loadTypes();
  }

  /** Whether a new card can be sent. Whoever is quick waits for the types. */
  async isReady(button: HTMLElement, opening: Opening): Promise<boolean> {
    const isOpen = await waitFor(this.#hasTypes ? undefined : this.#loadTypes(), button, opening);
    return isOpen && this.#hasTypes;
  }

  /** Shows the number of a card that exists, which never changes. */
  show(card: StoredCard): void {
    const { identifierTypeId, number } = card;
    this.#card = card;
    if (this.#types.querySelector(`option[value="${identifierTypeId}"]`))
      this.#types.value = String(identifierTypeId);
    this.#changeForm();
    const texts = getIdentifierNumberAllFormat(number);
    this.#number.value = textUnder(texts, this.#form) ?? texts.EM_MARINE;
    this.#lock(true);
  }

  /** The form of numbers stays for the next card. */
  reset(): void {
    this.#card = undefined;
    this.#changeForm();
    this.#lock(false);
  }

  get #hasTypes(): boolean {
    return this.#types.options.length > 0;
  }

  get #form(): string {
    return this.#types.selectedOptions[0]?.text ?? FIRST_FORM;
  }

  /** By the time they come a number may have been typed. */
  readonly #loadTypes = together(async () => {
    const types = await getList<CardType>("identifiers/types");
    if (!types) return;
    this.#types.replaceChildren(
      ...types.map(({ id, type }) => new Option(type ?? "", String(id), false, type === FIRST_FORM)),
    );
    if (this.#card) this.show(this.#card);
    else if (this.#form !== FIRST_FORM) this.#changeForm();
  });

  #changeForm(): void {
    ChangeMaskIdentifierInput(this.#number, this.#form);
  }

  #lock(isLocked: boolean): void {
    this.#number.disabled = isLocked;
    this.#types.disabled = isLocked;
  }

  /** A card that exists keeps its number, whatever lies on the reader. */
  #write(text: string | undefined): void {
    if (text === undefined || this.#card) return;
    this.#number.value = text;
    this.#number.dispatchEvent(new Event("input", { bubbles: true }));
  }
}
