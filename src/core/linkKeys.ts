import { randomBytes } from "node:crypto";

const alphabet = "abcdefghijklmnopqrstuvwxyz0123456789";
const LENGTH = 200;

/** One of the two keys of a personal login link: for its address, or for the cookie of its browser. */
export function randomString(): string {
  return Array.from(randomBytes(LENGTH), (byte) => alphabet[byte % alphabet.length]).join("");
}
