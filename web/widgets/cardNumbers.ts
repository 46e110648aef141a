import { SYSTEM_SETTINGS } from "../runtime/settings.ts";

/** The written forms of a card number, in the order in which the first one that is switched on is the default. */
const forms = ["EM_MARINE", "DECIMAL", "DALLAS", "CODE"] as const;

export type CardForm = (typeof forms)[number];

const switches: Record<CardForm, string> = {
  EM_MARINE: "display_em_marine_format",
  DECIMAL: "display_decimal_format",
  DALLAS: "display_dallas_format",
  CODE: "display_code_format",
};

/** All forms of a stored number, which is hexadecimal, or, as a "number", of the decimal one in a controller's journal. */
export function getIdentifierNumberAllFormat(
  number: string | number,
  type?: "number",
): Record<CardForm, string> {
  const text = String(number).toUpperCase();
  const working = workingNumber(type === "number" ? codeDec2Hex(text) : text);
  return {
    DALLAS: working,
    DECIMAL: codeHex2Dec(working),
    EM_MARINE: codeHex2Txt(working),
    CODE: codeHex2Code(working),
  };
}

/** Stored numbers have six bytes, of which the first three say nothing. */
function workingNumber(number: string): string {
  return number.length === 6 ? number : number.slice(6);
}

export function codeHex2Txt(hex: string | null): string {
  if (hex === null) return "";
  return `${inDecimal(hex.slice(0, -4), 3)},${inDecimal(hex.slice(-4), 5)}`;
}

export function codeHex2Dec(hex: string | null): string {
  return hex === null ? "" : inDecimal(hex, 10);
}

/** A digit code keeps the digit 0 as A, and 0 where there is no digit. */
export function codeHex2Code(hex: string | null): string {
  return hex === null ? "" : hex.replaceAll("0", "").replaceAll("A", "0");
}

export function codeTxt2Hex(text: string): string {
  const [facility, number] = text.split(",");
  return (Number(facility).toString(16) + inHex(number, 4)).padStart(6, "0").slice(-6).toUpperCase();
}

export function codeDec2Hex(decimal: string): string {
  return inHex(decimal, 6);
}

/**
 * All forms of a number that was typed in one of them, with the stored one as DALLAS. Nothing when it can't be taken as a
 * whole: a part of it would be the number of another card.
 */
export function AllNumberCard(typed: string, form: string): Record<CardForm, string> | undefined {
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
  return codeHex2Txt(workingNumber(number.toUpperCase()));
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

function inDecimal(hex: string, digits: number): string {
  return String(Number.parseInt(hex || "0", 16))
    .padStart(digits, "0")
    .slice(-digits);
}

function inHex(decimal: string | undefined, digits: number): string {
  return Number(decimal).toString(16).padStart(digits, "0").slice(-digits).toUpperCase();
}
