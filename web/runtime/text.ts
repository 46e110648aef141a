/** Cuts a text that is longer than `length`. */
export function trunc(text: string, length = 40): string {
  return text.length > length ? `${text.slice(0, length)}...` : text;
}
