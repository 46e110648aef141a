/** Pages show several blanks as one. So names are stored, and searched for, with one. */
export function withSingleBlanks(text: string): string {
  return text.trim().replaceAll(/\s+/g, " ");
}
