/** A device writes its number as `00214`, somebody who types it in as 214. Two devices without one are not the same. */
export function isSameNumber(one: unknown, other: unknown): boolean {
  return Boolean(one && other) && withoutZeros(one) === withoutZeros(other);
}

export function withoutZeros(number: unknown): string {
  return String(number).replace(/^0+(?=\d+$)/, "");
}
