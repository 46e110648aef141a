import { identifierNumberFormat, type NumberForms } from "../../core/helpers.ts";
import { setting } from "../../core/settings.ts";

export const MAX_IDENTIFIER_BYTES_QTY = 6;

/**
 * A number in the form in which door events bring it: 12 upper-case hexadecimal digits. Nothing when it is no number
 * of a card, as zeros alone are none.
 */
export function storedNumber(number: unknown): string | undefined {
  const digits = String(number).toUpperCase();
  return /^(?!0+$)[0-9A-F]{1,12}$/.test(digits)
    ? digits.padStart(2 * MAX_IDENTIFIER_BYTES_QTY, "0")
    : undefined;
}

const settings = [
  ["display_em_marine_format", "EM_MARINE"],
  ["display_decimal_format", "DECIMAL"],
  ["display_dallas_format", "DALLAS"],
  ["display_code_format", "CODE"],
] as const;

/** The forms in which the pages show numbers. */
function displayedForms(): (keyof NumberForms)[] {
  const forms = settings.filter(([name]) => setting(name) === true).map(([, form]) => form);
  return forms.length > 0 ? forms : ["EM_MARINE"];
}

/** Tells of a stored number whether the text occurs in it as the pages show it. Blanks alone are no search. */
export function displayedNumberSearch(text: string): ((number: string) => boolean) | undefined {
  const searched = text.replace(/\s/g, "").toUpperCase();
  // A Dallas number may be typed with its bytes separated.
  const tests = displayedForms()
    .map((form) => ({ form, part: form === "DALLAS" ? searched.replace(/[:-]/g, "") : searched }))
    .filter(({ part }) => part !== "");
  if (tests.length === 0) return undefined;
  return (number) => tests.some(({ form, part }) => identifierNumberFormat(number, form).includes(part));
}
