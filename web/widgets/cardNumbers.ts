import {
  codeDec2Hex,
  codeTxt2Hex,
  identifierNumberAllFormat,
  identifierNumberFormat,
  type NumberForms,
} from "../../src/core/cardNumbers.ts";
import { SYSTEM_SETTINGS } from "../runtime/settings.ts";

export {
  codeDec2Hex,
  codeHex2Code,
  codeHex2Dec,
  codeHex2Txt,
  codeTxt2Hex,
} from "../../src/core/cardNumbers.ts";

/** The written forms of a card number, in the order in which the first one that is switched on is the default. */
const forms = ["EM_MARINE", "DECIMAL", "DALLAS", "CODE"] as const;

export type CardForm = keyof NumberForms;

const switches = {
  EM_MARINE: "display_em_marine_format",
  DECIMAL: "display_decimal_format",
  DALLAS: "display_dallas_format",
  CODE: "display_code_format",
} as const;

/** All forms of a stored number, which is hexadecimal, or, as a "number", of the decimal one in a controller's journal. */
export function getIdentifierNumberAllFormat(number: string | number, type?: "number"): NumberForms {
  return identifierNumberAllFormat(type === "number" ? codeDec2Hex(String(number)) : number);
}

/**
 * All forms of a number that was typed in one of them, with the stored one as DALLAS. Nothing when it can't be taken as a
 * whole: a part of it would be the number of another card.
 */
export function AllNumberCard(typed: string, form: string): NumberForms | undefined {
  const number = storedNumber(typed.trim().toUpperCase(), form);
  // Only the digits of a code make a card of zeros.
  return number && /[^0]/.test(number)
    ? { ...getIdentifierNumberAllFormat(number), DALLAS: number }
    : undefined;
}

function storedNumber(typed: string, form: string): string | undefined {
  switch (form) {
    case "EM_MARINE": {
      const [, facility, number] = /^(\d{3}),?(\d{5})$/.exec(typed) ?? [];
      const isCard = Number(facility) <= 0xff && Number(number) <= 0xffff;
      return isCard ? codeTxt2Hex(`${facility},${number}`) : undefined;
    }
    case "DECIMAL":
      return /^\d{10}$/.test(typed) ? codeDec2Hex(typed) : undefined;
    case "CODE":
      return /^\d{1,6}$/.test(typed) ? typed.replaceAll("0", "A").padStart(6, "0") : undefined;
    case "DALLAS":
      return /^[\dA-F]{6}$/.test(typed) ? typed : undefined;
    default:
      return /^[\dA-F]{12}$/.test(typed) ? typed : undefined;
  }
}

export function getEmMarine(number: string): string {
  return identifierNumberFormat(number, "EM_MARINE");
}

export function getIdentifierWithSettings(): { defaultType: CardForm } {
  return { defaultType: forms.find(isShown) ?? "EM_MARINE" };
}

export function getActiveNumIdentifier(number: string): string {
  return getIdentifierNumberAllFormat(number)[getIdentifierWithSettings().defaultType];
}

export function isShown(form: CardForm): boolean {
  return SYSTEM_SETTINGS?.[switches[form]]?.value === true;
}

export function isIdentifierExpired(validTo: number | string | null): boolean {
  const end = validTo === null || validTo === "" ? 0 : Number(validTo);
  return Number.isFinite(end) && end > 0 && end < Date.now();
}
