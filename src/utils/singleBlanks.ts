/** Pages show several blanks as one, and so people look for a name that has one. */
export function withSingleBlanks(text: string): string {
  return text.trim().replaceAll(/\s+/g, " ");
}
