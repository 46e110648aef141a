/** Few people write the dots of "ё": in searches and in names it's the letter "е". */
export function withoutDots(text: string): string {
  return text.replaceAll("ё", "е").replaceAll("Ё", "Е");
}
