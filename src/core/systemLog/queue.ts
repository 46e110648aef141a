import type { LogEntry } from "../responseAction.ts";

/** So many entries may wait for a database that is down; then the oldest go. */
const LIMIT = 100_000;

export type TimedEntry = LogEntry & { time: number };

/** Entries in the order in which they came. One stays until it is written. */
export class LogQueue {
  private entries: TimedEntry[] = [];
  private dropped = 0;

  add(entry: LogEntry): void {
    entry.time ??= Date.now();
    this.entries.push(entry as TimedEntry);
    // Dropping them one by one would move the whole list each time.
    if (this.entries.length > LIMIT * 1.1) this.shorten();
  }

  get length(): number {
    return this.entries.length;
  }

  first(quantity: number): TimedEntry[] {
    return this.entries.slice(0, quantity);
  }

  remove(written: readonly TimedEntry[]): void {
    const done = new Set(written);
    this.entries = this.entries.filter((entry) => !done.has(entry));
  }

  /** How many entries were lost since the last question. */
  takeDropped(): number {
    this.shorten();
    const dropped = this.dropped;
    this.dropped = 0;
    return dropped;
  }

  private shorten(): void {
    const excess = this.entries.length - LIMIT;
    if (excess <= 0) return;
    this.entries.splice(0, excess);
    this.dropped += excess;
  }
}
