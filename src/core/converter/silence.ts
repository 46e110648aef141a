import { timeDiff } from "../helpers.ts";

/** Requests in a row. One can be lost on any bus. */
const ENOUGH_MISSED = 2;

/**
 * The addresses of a bus from which no answers come. Each request to one of them costs seconds, in which no other door
 * is served, so only one of them is asked now and then. Once that one answers, the others may be back with it.
 */
export class Silence {
  /** How many requests each has missed. The one that was asked last is the last. */
  private readonly missed = new Map<number, number>();
  /** When one was asked in vain that was known to be silent. */
  private lastMiss = 0;

  hear(address: number): void {
    if (this.has(address)) this.lastMiss = 0;
    this.missed.delete(address);
  }

  miss(address: number): void {
    if (this.has(address)) this.lastMiss = Date.now();
    const count = this.missesOf(address) + 1;
    this.missed.delete(address);
    this.missed.set(address, count);
  }

  has(address: number | null): boolean {
    return this.missesOf(address) >= ENOUGH_MISSED;
  }

  /** How many requests in a row it has missed. */
  missesOf(address: number | null): number {
    return this.missed.get(address ?? 0) ?? 0;
  }

  /** The one to ask now, unless one was asked in vain within so many milliseconds. */
  next(pause: number): number | undefined {
    if (!timeDiff(Date.now(), this.lastMiss, pause)) return undefined;
    return [...this.missed.keys()].find((one) => this.has(one));
  }
}
