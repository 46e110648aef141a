import { mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";

/** Readable and writable for nobody else. It counts only when a file is made. */
export const OWNER_ONLY = 0o600;

interface Care {
  /** Waits for the disk: a power cut counts too. */
  flush?: boolean;
  /** Who may read and write it. */
  mode?: number;
}

/** Replaces a file as a whole, so that no failure leaves half of it, and nobody reads half of it. */
export function replaceFile(path: string, text: string, { flush, mode }: Care = {}): void {
  const draft = `${path}.new`;
  mkdirSync(dirname(path), { recursive: true });
  rmSync(draft, { force: true });
  writeFileSync(draft, text, { mode, flush });
  renameSync(draft, path);
}
