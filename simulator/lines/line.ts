import type { Readable, Writable } from "node:stream";

/** A way to the converter that can be cut, with everything on it, and opened again in the same place. */
export interface Line {
  readonly kind: string;
  /** Where the other side finds it. */
  readonly place: string;
  /** The address of whoever is connected in this way. */
  readonly client?: string;
  open(): Promise<void>;
  /** Cuts at once. What it gives tells when the last trace is gone. */
  close(): Promise<void>;
}

/** Answers whatever comes in on one connection, until that ends. */
export type Serve = (input: Readable, output: Writable, hangUp: () => void) => void;
