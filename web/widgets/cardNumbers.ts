import {
  codeDec2Hex,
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
