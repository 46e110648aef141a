/** What the pages store are codes and numbers, which need no escaping. */
export function readCookie(name: string): string | undefined {
  const start = `${name}=`;
  const cookie = document.cookie.split("; ").find((pair) => pair.startsWith(start));
  return cookie?.slice(start.length);
}

/**
 * Lasts while the browser runs, unless it is given days. False when the browser didn't take it: above 4,096 bytes it
 * keeps the old one without a word.
 */
export function writeCookie(name: string, value: string, days?: number): boolean {
  const age = days === undefined ? "" : `; max-age=${days * 86_400}`;
  // biome-ignore lint/suspicious/noDocumentCookie: the cookie store exists on HTTPS only.
  document.cookie = `${name}=${value}; path=/; samesite=lax${age}`;
  return readCookie(name) === value;
}
