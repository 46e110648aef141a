import "./cardDisplay.css";
import { html, nothing } from "lit-html";
import { getSystemSettings } from "../runtime/settings.ts";
import { type CardForm, getIdentifierNumberAllFormat, isShown } from "./cardNumbers.ts";

/** The order in which a cell lists the forms. */
const listed: CardForm[] = ["DECIMAL", "EM_MARINE", "CODE", "DALLAS"];

/** The number in the forms that the settings switch on: one as the main text, the others small around it. */
export function drowIdentifierCart(number: string | number | null | undefined, type?: "number") {
  if (number === null || number === undefined) return html`-`;
  // The settings are here unless a page draws cards before its start.
  void getSystemSettings();
  const texts = getIdentifierNumberAllFormat(number, type);
  const shown = listed.filter(isShown).map((form) => texts[form]);
  const [above, main, below] =
    shown.length === 3
      ? shown
      : shown.length === 2
        ? [shown[1], shown[0]]
        : [undefined, shown.length === 1 ? shown[0] : texts.EM_MARINE];
  const small = (text?: string) => (text === undefined ? nothing : html`<small>${text}</small>`);
  return html`<span class="card-number">${small(above)}<span>${main}</span>${small(below)}</span>`;
}
