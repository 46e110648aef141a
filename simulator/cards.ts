import { CARDS } from "./memory.ts";

const CODE_SIZE = 6;
const SHORT_CODE = 0x20;

interface CardLayout {
  /** Codes stand highest byte first. */
  readonly wiegand: boolean;
  /** Cells of 4 bytes with the low three bytes of the code. */
  readonly x2: boolean;
}

export interface Card {
  readonly cell: number;
  /** The code in hexadecimal: it has 6 digits for three bytes, and 12 for more. */
  readonly number: string;
  readonly access: string;
  readonly raw: string;
}

/** The six bytes of a card's code, highest first, from hexadecimal digits or the form `194,17546`. */
export function parseCard(text: string): Buffer {
  const [, facility, number] = /^(\d{1,3}),(\d{1,5})$/.exec(text) ?? [];
  if (facility && number && Number(facility) <= 0xff && Number(number) <= 0xffff)
    return Buffer.of(0, 0, 0, Number(facility), Number(number) >> 8, Number(number) & 0xff);
  if (/^[\da-f]{1,12}$/i.test(text)) return Buffer.from(text.padStart(2 * CODE_SIZE, "0"), "hex");
  throw new Error(`${text} is no card: write 1 to 12 hexadecimal digits or a form like 194,17546`);
}

/** A code as the registers, the journal and a cell of 8 bytes hold it. */
export function storedCode(code: Buffer, { wiegand }: CardLayout): Buffer {
  return wiegand ? code : Buffer.from(code).reverse();
}

/** The card cells of one bank. */
export class CardBank {
  readonly #bank: Buffer;
  readonly #layout: CardLayout;
  readonly #cellSize: number;

  constructor(bank: Buffer, layout: CardLayout) {
    this.#bank = bank;
    this.#layout = layout;
    this.#cellSize = layout.x2 ? 4 : 8;
  }

  /** The lowest cell that holds the code. */
  find(code: Buffer): number | undefined {
    const wanted = this.#encode(code, 0).subarray(0, this.#layout.x2 ? 3 : CODE_SIZE);
    for (let at = this.#bank.indexOf(wanted, CARDS); at !== -1; at = this.#bank.indexOf(wanted, at + 1)) {
      const cell = (at - CARDS) / this.#cellSize;
      if (Number.isInteger(cell) && !this.#isEmpty(cell)) return cell;
    }
    return undefined;
  }

  findFree(): number | undefined {
    for (let cell = 0; cell < this.#capacity; cell++) if (this.#isEmpty(cell)) return cell;
    return undefined;
  }

  write(cell: number, code: Buffer, access: number): void {
    this.#bank.set(this.#encode(code, access), this.address(cell));
  }

  address(cell: number): number {
    return CARDS + cell * this.#cellSize;
  }

  access(cell: number): number {
    return this.#bank.readUInt8(this.address(cell + 1) - 1);
  }

  /** The address just past the highest card that touches the given stretch, if there is one. */
  endOfCards(from: number, to: number): number | undefined {
    for (let cell = Math.ceil((to - CARDS) / this.#cellSize) - 1; this.address(cell + 1) > from; cell--)
      if (!this.#isEmpty(cell)) return this.address(cell + 1);
    return undefined;
  }

  list(): Card[] {
    const cards: Card[] = [];
    for (let cell = 0; cell < this.#capacity; cell++) {
      if (this.#isEmpty(cell)) continue;
      const raw = this.#bytes(cell);
      const stored = raw.subarray(0, this.#layout.x2 ? 3 : CODE_SIZE);
      const code = this.#layout.wiegand && !this.#layout.x2 ? stored : Buffer.from(stored).reverse();
      const number = hex(code).replace(/^0{6}(?=.{6}$)/, "");
      cards.push({ cell, number, access: hex(raw.subarray(-1)), raw: hex(raw) });
    }
    return cards;
  }

  get #capacity(): number {
    return (this.#bank.length - CARDS) / this.#cellSize;
  }

  #bytes(cell: number): Buffer {
    return this.#bank.subarray(this.address(cell), this.address(cell + 1));
  }

  #isEmpty(cell: number): boolean {
    const first = this.#bank[this.address(cell)];
    if (first !== 0x55 && first !== 0x00 && first !== 0xff) return false;
    return this.#bytes(cell).every((byte) => byte === first);
  }

  #encode(code: Buffer, access: number): Buffer {
    const { x2, wiegand } = this.#layout;
    if (x2) return Buffer.of(...Buffer.from(code).reverse().subarray(0, 3), access);
    const isShort = code.readUIntBE(0, 3) === 0;
    return Buffer.of(...storedCode(code, this.#layout), isShort && !wiegand ? SHORT_CODE : 0, access);
  }
}

function hex(bytes: Buffer): string {
  return bytes.toString("hex").toUpperCase();
}
