import { type Frame, replyFrame } from "../frame.ts";
import type { Firmware } from "./firmware.ts";

const FINISH = 0xffff;
const REFUSAL = Buffer.from("LOADER ERROR\r");

/**
 * The loader of a converter on the network. A frame carries the number of its block, counted from 1; 0 begins and the
 * highest ends. Each answer names the block that it wants next.
 */
export class NetworkLoader {
  readonly #firmware: Firmware;
  #wanted = 1;

  constructor(firmware: Firmware) {
    this.#firmware = firmware;
  }

  answer(frame: Frame, isRefused: boolean): Buffer | undefined {
    const number = frame.operation | (frame.address << 8);
    if (isRefused) return REFUSAL;
    if (number === 0) {
      this.#firmware.load();
      this.#wanted = 1;
    }
    if (this.#firmware.state !== "loading") return REFUSAL;
    if (number === FINISH) {
      this.#firmware.finish();
      return undefined;
    }
    // A frame that comes again, because the answer was lost, changes nothing.
    if (number === this.#wanted) {
      this.#firmware.take(frame.payload);
      this.#wanted++;
    }
    return replyFrame({ ...frame, address: this.#wanted & 0xff }, Buffer.of(this.#wanted >> 8, 0));
  }
}
