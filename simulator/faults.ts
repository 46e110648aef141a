import type { Writable } from "node:stream";

export const FAULTS = ["silent", "late", "broken", "misleading", "split", "refused", "drop"] as const;

/**
 * What can go wrong with an answer: it never comes, comes late, with a wrong checksum, with a broken bit that the checksum
 * doesn't show, or in two pieces; the controller refuses the order; the line closes instead.
 */
export type FaultKind = (typeof FAULTS)[number];

interface Fault {
  readonly kind: FaultKind;
  /** How late the answer comes, or how far apart its two pieces. */
  readonly ms: number;
}

export interface FaultOptions {
  /** How many answers it spoils; one, unless given. */
  readonly times?: number;
  readonly ms?: number;
  /** Of so many answers it spoils one: with 100 a line loses one in a hundred. */
  readonly every?: number;
}

/** The faults still to come, in the order in which they were asked for. */
export class Faults {
  readonly #waiting: (Fault & { times: number; every: number; passed: number })[] = [];
  readonly #timers = new Set<NodeJS.Timeout>();

  add(kind: FaultKind, { times = 1, ms = kind === "late" ? 4000 : 50, every = 1 }: FaultOptions): void {
    this.#waiting.push({ kind, times, ms, every, passed: 0 });
  }

  /** Forgets those that are still to come. */
  end(): void {
    this.#waiting.length = 0;
  }

  /** The fault of the next answer. Only an order can be refused, so that fault waits for one. */
  take(isOrder: boolean): Fault | undefined {
    const index = this.#waiting.findIndex(
      (fault) => (fault.kind !== "refused" || isOrder) && ++fault.passed % fault.every === 0,
    );
    const fault = this.#waiting[index];
    if (fault && --fault.times <= 0) this.#waiting.splice(index, 1);
    return fault;
  }

  /** Sends an answer as the fault has it. */
  send(answer: Buffer, fault: Fault | undefined, output: Writable, hangUp: () => void): void {
    const half = answer.length >> 1;
    switch (fault?.kind) {
      case "silent":
        break;
      case "drop":
        hangUp();
        break;
      case "late":
        this.later(fault.ms, () => write(output, answer));
        break;
      case "misleading":
        write(output, mislead(answer));
        break;
      case "split":
        write(output, answer.subarray(0, half));
        this.later(fault.ms, () => write(output, answer.subarray(half)));
        break;
      case "broken":
        write(output, Buffer.of(answer.readUInt8(0), answer.readUInt8(1) ^ 1, ...answer.subarray(2)));
        break;
      default:
        write(output, answer);
    }
  }

  /** Forgets the answers that are still on their way. */
  dropAnswers(): void {
    for (const timer of this.#timers) clearTimeout(timer);
    this.#timers.clear();
  }

  /** Does something in a while, unless the lines are cut before that. */
  later(ms: number, action: () => void): void {
    const timer = setTimeout(() => {
      this.#timers.delete(timer);
      action();
    }, ms);
    this.#timers.add(timer);
  }
}

/** Breaks the highest bit of a byte that holds the top bits of four others. A text has another serial number. */
function mislead(answer: Buffer): Buffer {
  const damaged = Buffer.from(answer);
  const title = answer.indexOf("S/N:");
  const place = title < 0 ? Math.min(15, answer.length - 2) : title + 8;
  damaged[place] = answer.readUInt8(place) ^ (title < 0 ? 0x80 : 1);
  return damaged;
}

function write(output: Writable, bytes: Buffer): void {
  if (output.writable) output.write(bytes);
}
