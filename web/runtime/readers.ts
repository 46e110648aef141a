import { type Field, type Reader, Refusal } from "./forms.ts";
import { LANG_FILE } from "./language.ts";
import { withNumbers } from "./text.ts";

/** Takes what is typed as it stands, also when it's empty. */
export const anyText = (typed: string): string => typed;

/** What the server keeps of a name. */
const LONGEST_NAME = 255;

/** The same for what has no more room than a name. */
export function shortText(typed: string): string | Refusal {
  const { tooLong } = LANG_FILE.field;
  return typed.length <= LONGEST_NAME ? typed : new Refusal(withNumbers(tooLong, { MOST: LONGEST_NAME }));
}

/** Blanks alone are no text. */
export function filled(typed: string): string | Refusal {
  return typed.trim() || new Refusal(LANG_FILE.field.empty);
}

/** A password. Blanks are part of one. */
export function longEnough(least: number): (typed: string) => string | Refusal {
  return (typed) =>
    typed.length >= least ? typed : new Refusal(withNumbers(LANG_FILE.field.tooShort, { LEAST: least }));
}

export function ticked(_typed: string, field: Field): boolean {
  return (field as HTMLInputElement).checked;
}

/** Lets a field be empty: it gives nothing then, and what the reader says otherwise. */
export function optional<T>(reader: Reader<T>): Reader<T | undefined> {
  return (typed, field) => (typed.trim() ? reader(typed, field) : undefined);
}

/** Digits and nothing else: of a number with something behind it nobody knows what was meant. */
export function wholeNumber(lowest: number, highest: number): (typed: string) => number | Refusal {
  return (typed) => {
    const number = /^\s*\d+\s*$/.test(typed) ? Number(typed) : Number.NaN;
    const isWithin = number >= lowest && number <= highest;
    return isWithin
      ? number
      : new Refusal(withNumbers(LANG_FILE.field.wholeNumber, { LOWEST: lowest, HIGHEST: highest }));
  };
}

const byte = /(25[0-5]|2[0-4]\d|1\d\d|[1-9]?\d)/.source;
const ipPattern = new RegExp(`^${byte}(\\.${byte}){3}$`);

export function isIpAddress(text: string): boolean {
  return ipPattern.test(text);
}

export function ipAddress(typed: string): string | Refusal {
  const address = typed.trim();
  return isIpAddress(address) ? address : new Refusal(LANG_FILE.field.ipAddress);
}

const name = /[^\s@"<>()[\]\\.,;:]+/.source;
const emailPattern = new RegExp(
  String.raw`^(${name}(\.${name})*|".+")@(\[\d{1,3}(\.\d{1,3}){3}\]|([a-z\d-]+\.)+[a-z]{2,})$`,
);

export function validateEmail(text: string): boolean {
  return emailPattern.test(text.toLowerCase());
}

export function email(typed: string): string | Refusal {
  const address = typed.trim();
  return validateEmail(address) ? address : new Refusal(LANG_FILE.field.email);
}
