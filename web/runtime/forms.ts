const INVALID = "error";

type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

/** The value of a field as it stands; "error" when it is required and empty. Marks the field accordingly. */
export function ValidateInput(field: Field | null | undefined, isRequired = true): string {
  if (!field) return isRequired ? INVALID : "";
  const { value } = field;
  if (isRequired) return value ? marked(field, value) : marked(field, INVALID, false);
  clearMarks(field);
  return value;
}

/** The whole number at the start of a field, between the bounds and never 0; NaN for an empty field that may be empty. */
export function ValidateInt(
  field: Field | null | undefined,
  lowest: number,
  highest: number,
  mayBeEmpty = false,
): number | typeof INVALID {
  if (!field) return INVALID;
  const number = Number.parseInt(field.value, 10);
  if (mayBeEmpty && Number.isNaN(number)) return number;
  const isValid = number > 0 && number >= lowest && number <= highest;
  return isValid ? marked(field, number) : marked(field, INVALID, false);
}

export function clearMarks(...fields: Element[]): void {
  for (const field of fields) {
    field.classList.remove("state-valid", "state-invalid");
    field.removeAttribute("aria-invalid");
  }
}

/** Shows whether what stands in a field can be taken. */
export function markField(field: Element, isValid: boolean): void {
  clearMarks(field);
  field.classList.add(isValid ? "state-valid" : "state-invalid");
  if (!isValid) field.ariaInvalid = "true";
}

function marked<T>(field: Field, result: T, isValid = true): T {
  markField(field, isValid);
  return result;
}

const name = /[^\s@"<>()[\]\\.,;:]+/.source;
const email = new RegExp(
  String.raw`^(${name}(\.${name})*|".+")@(\[\d{1,3}(\.\d{1,3}){3}\]|([a-z\d-]+\.)+[a-z]{2,})$`,
);

export function validateEmail(text: string): boolean {
  return email.test(text.toLowerCase());
}
