import { codeHex2Txt, codeTxt2Hex } from "../cardNumbers.ts";

/*
 * A card in a sheet: "[](171,52719)". The text in round brackets stands for the low three bytes of a number. One that has
 * more is written whole into the square brackets.
 */

export function cardCell(number: string): string {
  const text = codeHex2Txt(number);
  return `[${emMarineNumber(text) === number.padStart(12, "0") ? "" : number}](${text})`;
}

/** There is none without a number in the last round brackets. Other programs write anything before them. */
export function cardNumber(cell: string): string | undefined {
  const [, whole, text = ""] = /(?:\[([\dA-F]{12})\])?\(([^()]*)\)[^()]*$/i.exec(cell) ?? [];
  if (whole && codeHex2Txt(whole) === text) return whole.toUpperCase();
  return emMarineNumber(text);
}

/** 12 hexadecimal digits, if the text is an EM-Marine number. */
export function emMarineNumber(text: string): string | undefined {
  const [, facility, number] = /^\s*(\d+)\s*,\s*(\d+)\s*$/.exec(text) ?? [];
  return Number(facility) <= 0xff && Number(number) <= 0xffff ? `000000${codeTxt2Hex(text)}` : undefined;
}
