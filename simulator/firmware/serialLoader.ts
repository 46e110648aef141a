import type { Firmware } from "./firmware.ts";
import { endOfArea } from "./rom.ts";

const BLOCK_SIZE = 0x80;
/** The name of the device comes last, as a block of this number. */
const LAST_BLOCK = 999;

const END = 0xc0;
const ESCAPE = 0xdb;
const escaped = new Map([
  [0xdc, END],
  [0xdd, ESCAPE],
]);

const KNOCK = Buffer.from("PROG");
const KNOCKS = 3;

export function isKnock(request: Buffer): boolean {
  return request.equals(Buffer.of(...KNOCK, END, 0x0d));
}

/**
 * The loader of a converter on a serial line. Somebody has to knock a few times in a row. Then it asks for one block
 * after the other in lines of text, and takes them with every end byte escaped.
 */
export class SerialLoader {
  readonly #firmware: Firmware;
  readonly #complain: (what: string) => void;
  #knocks = 0;
  #wanted = 0;
  #rest: Buffer = Buffer.alloc(0);

  constructor(firmware: Firmware, complain: (what: string) => void) {
    this.#firmware = firmware;
    this.#complain = complain;
  }

  /** Whether all that comes in on the line is for the loader. */
  get isOn(): boolean {
    return this.#knocks >= KNOCKS && this.#firmware.state === "loading";
  }

  /** Anything but another knock begins the count anew. */
  knock(isKnock: boolean): Buffer | undefined {
    this.#knocks = isKnock ? this.#knocks + 1 : 0;
    if (this.#knocks !== KNOCKS) return undefined;
    this.#firmware.load();
    this.#wanted = 0;
    this.#rest = Buffer.alloc(0);
    return this.#ask();
  }

  /** Gives what it asks for next, once for each block. */
  receive(chunk: Buffer): Buffer | undefined {
    this.#rest = Buffer.concat([this.#rest, chunk]);
    const end = this.#rest.indexOf(END);
    if (end === -1) return undefined;
    const frame = this.#rest.subarray(0, end);
    // Who has knocked may not have heard the first question yet.
    const isLateKnock = frame.equals(KNOCK);
    this.#rest = this.#rest.subarray(end + (isLateKnock ? 2 : 1));
    return isLateKnock ? this.receive(Buffer.alloc(0)) : this.#take(withoutEscapes(frame));
  }

  #take(block: Buffer): Buffer | undefined {
    const firmware = this.#firmware;
    if (block.length !== BLOCK_SIZE) {
      this.#complain(`${block.length} bytes for block ${this.#wanted}: ${block.toString("hex", 0, 16)}`);
      return this.#ask();
    }
    if (this.#wanted === LAST_BLOCK) {
      this.#knocks = 0;
      firmware.finish();
      return undefined;
    }
    firmware.take(block);
    const end = endOfArea(firmware.received, BLOCK_SIZE);
    if (end) firmware.received = firmware.received.subarray(0, end);
    this.#wanted = end ? LAST_BLOCK : this.#wanted + 1;
    return this.#ask();
  }

  #ask(): Buffer {
    const size = BLOCK_SIZE.toString(16).toUpperCase();
    return Buffer.from(`ASK${size} ${String(this.#wanted).padStart(3, "0")}`);
  }
}

function withoutEscapes(frame: Buffer): Buffer {
  const bytes: number[] = [];
  for (let index = 0; index < frame.length; index++) {
    const byte = frame.readUInt8(index);
    bytes.push(byte === ESCAPE ? (escaped.get(frame[++index] ?? 0) ?? 0) : byte);
  }
  return Buffer.from(bytes);
}
