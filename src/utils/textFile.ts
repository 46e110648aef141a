import { readFileSync } from "node:fs";

/** Reads a text that people edit. Windows tools put a byte order mark in front of it, which belongs to no format. */
export function readText(path: string): string {
  return readFileSync(path, "utf8").replace(/^\uFEFF/, "");
}
