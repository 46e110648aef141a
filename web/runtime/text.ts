/** Cuts a text that is longer than `length`. */
export function trunc(text: string, length = 40): string {
  return text.length > length ? `${text.slice(0, length)}...` : text;
}

/** Puts numbers into a text such as "Records from _START_ to _END_". */
export function withNumbers(text: string, numbers: Record<string, number>): string {
  return text.replace(/_([A-Z]+)_/g, (place, name) => String(numbers[name] ?? place));
}
