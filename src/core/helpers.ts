import { setTimeout as delay } from "node:timers/promises";
import { messageLine } from "./systemLogMessage.ts";

export function parseVlidationError(failure: { errors?: { message: string }[] } | null | undefined): string {
  return failure?.errors?.map(({ message }) => message).join(", ") || "parse null error value";
}

export function timeDiff(first: number, second: number, target: number): boolean {
  return Math.abs(first - second) >= target;
}

/** The server's time of day down to the millisecond, for lines that tell how long something takes. */
export function nowText(now = new Date()): string {
  return `${now.toTimeString().slice(0, 8)}:${String(now.getMilliseconds()).padStart(3, "0")}`;
}

export function getRandomId(min: number, max: number): number {
  return min + Math.floor(Math.random() * (max - min));
}

export async function delayMs(ms: number): Promise<void> {
  await delay(ms);
}

/* Packed BCD: the tens in the upper four bits, the units in the lower four. */

export function DecToBCD(value: number): number {
  if (value > 99) throw "Invalid decimal value for convertion to BCD";
  return (Math.trunc(value / 10) << 4) + (value % 10);
}

export function BCDToDec(value: number): number {
  const tens = value >> 4;
  const units = value & 0x0f;
  if (tens > 9 || units > 9) throw "Invalid BCD value";
  return tens * 10 + units;
}

export function toHexString(bytes: Iterable<number> | null | undefined, delimiter = ""): string {
  if (!bytes) {
    const text = messageLine("HEX_STRING_ERROR");
    console.error(text);
    throw text;
  }
  return Array.from(bytes, (byte) => (byte & 0xff).toString(16).padStart(2, "0")).join(delimiter);
}

/* Card numbers. Each display form is made from the last 6 hexadecimal digits of the stored 12. */

export interface NumberForms {
  DALLAS: string;
  DECIMAL: string;
  EM_MARINE: string;
  CODE: string;
}

const numberForms: { [Form in keyof NumberForms]: (digits: string) => string } = {
  DALLAS: (digits) => digits,
  DECIMAL: codeHex2Dec,
  EM_MARINE: codeHex2Txt,
  CODE: (digits) => digits.replaceAll("0", "").replaceAll("A", "0"),
};

export function identifierNumberFormat(stored: string | number, form: keyof NumberForms): string {
  const text = String(stored).toUpperCase();
  return numberForms[form](text.length === 6 ? text : text.slice(6));
}

export function identifierNumberAllFormat(stored: string | number): NumberForms {
  return {
    DALLAS: identifierNumberFormat(stored, "DALLAS"),
    DECIMAL: identifierNumberFormat(stored, "DECIMAL"),
    EM_MARINE: identifierNumberFormat(stored, "EM_MARINE"),
    CODE: identifierNumberFormat(stored, "CODE"),
  };
}

export function codeHex2Dec(hex: string): string {
  return lastDigits(Number.parseInt(hex, 16).toString(), 10);
}

export function codeHex2Txt(hex: string): string {
  const facility = Number.parseInt(hex.slice(0, -4), 16);
  const number = Number.parseInt(hex.slice(-4), 16);
  return `${lastDigits(facility.toString(), 3)},${lastDigits(number.toString(), 5)}`;
}

export function codeTxt2Hex(text: string): string {
  const [facility = "", number = ""] = text.split(",");
  return lastDigits(toHex(facility) + lastDigits(toHex(number), 4), 6).toUpperCase();
}

export function codeDec2Hex(decimal: string): string {
  return lastDigits(toHex(decimal), 6).toUpperCase();
}

export function codeDec2Hex_(decimal: string): string {
  const hex = toHex(decimal).toUpperCase();
  return hex.length <= 6 ? `000000${hex}` : hex;
}

function toHex(decimal: string): string {
  return Number.parseInt(decimal, 10).toString(16);
}

/** Exactly the last `length` characters, with zeros in front of a shorter text. */
function lastDigits(text: string, length: number): string {
  return text.padStart(length, "0").slice(-length);
}

/* Times of day: milliseconds since midnight, shown as HH:MM. */

export function convertMilisecondsToStr<T extends { from: number; to: number }>(periods: T[]) {
  return periods.map((period) => ({ ...period, from: clockText(period.from), to: clockText(period.to) }));
}

export function convertStrToMilliseconds<T extends { from: string; to: string }>(periods: T[]) {
  return periods.map((period) => ({
    ...period,
    from: sinceMidnight(period.from),
    to: sinceMidnight(period.to),
  }));
}

export function clockText(ms: number): string {
  const minutes = Math.trunc(ms / 60_000);
  return [Math.trunc(minutes / 60), minutes % 60].map((part) => String(part).padStart(2, "0")).join(":");
}

function sinceMidnight(text: string): number {
  const [hours = "", minutes = ""] = text.split(":");
  return (Number.parseInt(hours, 10) * 3600 + Number.parseInt(minutes, 10) * 60) * 1000;
}
