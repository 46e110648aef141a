import { timeDiff } from "../helpers.ts";

/** Requests in a row. One can be lost on any bus. */
const ENOUGH_MISSED = 2;

/** In milliseconds. */
const PAUSE = 10_000;

/**
 * The addresses of a bus from which no answers come. Each request to one of them costs seconds, in which no other door
 * is served, so only one of them is asked now and then. Once that one answers, the others may be back with it.
 */
export class Silence {
  /** How many requests each has missed. The one that was asked last is the last. */
  private readonly missed = new Map<number, number>();
  private lastAsked = 0;

  hear(address: number): void {
    if (this.has(address)) this.lastAsked = 0;
    this.missed.delete(address);
  }

  miss(address: number): void {
    const count = (this.missed.get(address) ?? 0) + 1;
    this.missed.delete(address);
    this.missed.set(address, count);
  }

  has(address: number | null): boolean {
    return address !== null && (this.missed.get(address) ?? 0) >= ENOUGH_MISSED;
  }

  /** The one to ask now. */
  next(): number | undefined {
    if (!timeDiff(Date.now(), this.lastAsked, PAUSE)) return undefined;
    const address = [...this.missed.keys()].find((one) => this.has(one));
    if (address !== undefined) this.lastAsked = Date.now();
    return address;
  }
}
