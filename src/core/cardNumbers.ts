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
  CODE: codeHex2Code,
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

/** A digit code keeps the digit 0 as A, and 0 where there is no digit. */
export function codeHex2Code(hex: string): string {
  return hex.replaceAll("0", "").replaceAll("A", "0");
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
