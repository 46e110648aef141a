import { mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";

/** Readable and writable for nobody else. It counts only when a file is made. */
export const OWNER_ONLY = 0o600;

/** Replaces a file as a whole, so that no failure leaves half of it. `flush` waits for the disk: a power cut counts too. */
export function replaceFile(path: string, text: string, { flush = false } = {}): void {
  const draft = `${path}.new`;
  mkdirSync(dirname(path), { recursive: true });
  rmSync(draft, { force: true });
  writeFileSync(draft, text, { mode: OWNER_ONLY, flush });
  renameSync(draft, path);
}
