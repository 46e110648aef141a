import type { Writable } from "node:stream";

export const FAULTS = ["silent", "late", "broken", "split", "refused", "drop"] as const;

/**
 * What can go wrong with an answer: it never comes, comes late, with a wrong checksum or in two pieces; the
 * controller refuses the order; the line closes instead.
 */
export type FaultKind = (typeof FAULTS)[number];

interface Fault {
  readonly kind: FaultKind;
  /** How late the answer comes, or how far apart its two pieces. */
  readonly ms: number;
}

/** The faults still to come, in the order in which they were asked for. */
export class Faults {
  readonly #waiting: (Fault & { times: number })[] = [];
  readonly #timers = new Set<NodeJS.Timeout>();

  add(kind: FaultKind, times: number, ms = kind === "late" ? 4000 : 50): void {
    this.#waiting.push({ kind, times, ms });
  }

  /** The fault of the next answer. Only an order can be refused, so that fault waits for one. */
  take(isOrder: boolean): Fault | undefined {
    const index = this.#waiting.findIndex(({ kind }) => kind !== "refused" || isOrder);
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

function write(output: Writable, bytes: Buffer): void {
  if (output.writable) output.write(bytes);
}
