import { EVENT_WRITE_POINTER } from "./memory.ts";

export const RECORD_SIZE = 8;

export interface JournalRecord {
  /** Byte offset in the event ring. */
  readonly address: number;
  readonly raw: string;
}

/** The event ring of a controller. Its write pointer lies in the registers, where the server can reset it. */
export class Journal {
  readonly #ring: Buffer;
  readonly #registers: Buffer;

  constructor(ring: Buffer, registers: Buffer) {
    this.#ring = ring;
    this.#registers = registers;
  }

  append(...record: number[]): void {
    const pointer = this.#pointer;
    this.#ring.set(record, pointer);
    this.#registers.writeUInt16BE((pointer + RECORD_SIZE) % this.#ring.length, EVENT_WRITE_POINTER);
  }

  /** All written records, the oldest first. */
  list(): JournalRecord[] {
    const records: JournalRecord[] = [];
    for (let offset = 0; offset < this.#ring.length; offset += RECORD_SIZE) {
      const address = (this.#pointer + offset) % this.#ring.length;
      if (this.#ring[address] === 0xff) continue;
      const raw = this.#ring.toString("hex", address, address + RECORD_SIZE).toUpperCase();
      records.push({ address, raw });
    }
    return records;
  }

  get #pointer(): number {
    const pointer = this.#registers.readUInt16BE(EVENT_WRITE_POINTER) % this.#ring.length;
    return pointer - (pointer % RECORD_SIZE);
  }
}
