import type { NumberForms } from "../../src/core/cardNumbers.ts";
import { Refusal } from "../runtime/forms.ts";
import { LANG_FILE, textUnder } from "../runtime/language.ts";
import { AllNumberCard } from "./cardNumbers.ts";

const examples: Record<string, string> = {
  EM_MARINE: "000,00000",
  DECIMAL: "0000000000",
  DALLAS: "000000",
  CODE: "000000",
};

/** Makes a field ask for a number in one of the forms, or for twelve hexadecimal digits. The field is emptied. */
export function ChangeMaskIdentifierInput(field: HTMLInputElement, form = ""): void {
  field.value = "";
  field.placeholder = examples[form] ?? "000000000000";
}

/** Reads a card number for a form, in the form of numbers that is chosen by then. */
export function cardNumber(chosen: () => string): (typed: string) => NumberForms | Refusal {
  return (typed) => {
    const { cardNumber, empty } = LANG_FILE.field;
    const reason = typed.trim() ? (textUnder(cardNumber, chosen()) ?? cardNumber.FULL) : empty;
    return AllNumberCard(typed, chosen()) ?? new Refusal(reason);
  };
}
