import type { Firmware } from "./firmware.ts";
import { endOfArea } from "./rom.ts";

const BLOCK_SIZE = 0x80;

/** How a request begins, and the answer to it that carries what was asked for. */
const DATA = 0x01;
const NAME = 0x02;
const ERASED = 0x80;
const END = 0xff;

const DONE = Buffer.of(END, 0);
const FAILURE = Buffer.of(END, 5);

/**
 * The loader of a controller. It is woken with PROG, and after each NEXT or answer it says what it wants: the name of
 * the file, a moment to erase its memory, one block after the other.
 */
export class BusLoader {
  readonly #firmware: Firmware;
  readonly #complain: (what: string) => void;
  #request: Buffer = Buffer.of(NAME, 0, 0, 0, 0);

  constructor(firmware: Firmware, complain: (what: string) => void) {
    this.#firmware = firmware;
    this.#complain = complain;
  }

  answer(order: Buffer, isRefused: boolean): Buffer | undefined {
    const firmware = this.#firmware;
    const word = order.toString("latin1");
    if (firmware.state === "starting") return undefined;
    if (firmware.state === "running") {
      // It leaves its work for the loader, which answers the next time.
      if (word === "PROG") this.#begin();
      return undefined;
    }
    if (isRefused) {
      firmware.restart();
      return FAILURE;
    }
    if (word === "PROG") return Buffer.from("BOOT");
    if (word === "NEXT") {
      if (this.#request[0] === ERASED) this.#request = this.#nextBlock();
    } else if (order[0] === DATA) return this.#take(order);
    else if (order[0] === NAME && this.#request[0] !== DATA) this.#request = Buffer.of(ERASED);
    else this.#complain(`the loader got ${order.toString("hex", 0, 16)}`);
    return this.#request;
  }

  #begin(): void {
    this.#firmware.load();
    this.#request = Buffer.of(NAME, 0, 0, 0, 0);
  }

  /** A block that comes again, because the answer was lost, changes nothing. */
  #take(order: Buffer): Buffer {
    const firmware = this.#firmware;
    if (!order.subarray(0, 5).equals(this.#request)) return this.#request;
    const block = order.subarray(5);
    if (block.length !== BLOCK_SIZE) this.#complain(`the loader got a block of ${block.length} bytes`);
    firmware.take(block);
    const end = endOfArea(firmware.received, BLOCK_SIZE);
    if (!end) {
      this.#request = this.#nextBlock();
      return this.#request;
    }
    firmware.received = firmware.received.subarray(0, end);
    firmware.finish();
    return DONE;
  }

  #nextBlock(): Buffer {
    const request = Buffer.of(DATA, 0, 0, 0, BLOCK_SIZE);
    request.writeUIntLE(this.#firmware.received.length, 1, 3);
    return request;
  }
}
