import { ZONE_SIZE } from "./timeZone.ts";

/** Most data bytes that one command moves. */
export const MAX_DATA = 96;

/** Where things lie in the banks of block A0 ... */
export const MODE_ZONES = 0x68;
export const ACCESS_ZONES = 0x78;
export const CARD_WRITE_POINTER = 0xbe;
export const CARDS = 0xc0;
/** ... and in block D0. */
export const CLOCK = 0x00;
export const MODE = 0x07;
export const EVENT_WRITE_POINTER = 0x08;
export const EVENT_READ_POINTER = 0x0a;
export const LAST_CARD = 0x0c;
export const FIRE = 0x15;

const SETTINGS_BLOCK = 0xa0;
const REGISTER_BLOCK = 0xd0;
const CELL_SIZE = 8;

interface Place {
  readonly block: number;
  readonly bank: number;
  readonly address: number;
}

interface Area extends Omit<Place, "address"> {
  readonly from: number;
  readonly to: number;
}

/**
 * The memory of a controller: block A0 with the settings and cards in bank 0, the second card bank in bank 1 and
 * the event ring in bank 2, and block D0 with the registers.
 */
export class Memory {
  readonly registers = Buffer.alloc(FIRE + 1, 0xff);
  readonly ring: Buffer;
  readonly cardBanks: readonly [Buffer, ...Buffer[]];
  readonly #writable: readonly Area[];

  constructor(cells: number, hasTwoBanks: boolean, hasFireByte: boolean) {
    const emptyBank = () => Buffer.alloc(cells * CELL_SIZE, 0xff);
    this.ring = emptyBank();
    this.cardBanks = hasTwoBanks ? [emptyBank(), emptyBank()] : [emptyBank()];
    this.settings.fill(30, 0, 3);
    this.settings.writeUInt16BE(CARDS, CARD_WRITE_POINTER);
    this.registers.fill(0, MODE, EVENT_READ_POINTER + 2);
    this.#writable = [
      { block: SETTINGS_BLOCK, bank: 0, from: 0, to: 3 },
      ...this.cardBanks.flatMap((bytes, bank) => [
        { block: SETTINGS_BLOCK, bank, from: MODE_ZONES, to: ACCESS_ZONES + 7 * ZONE_SIZE },
        { block: SETTINGS_BLOCK, bank, from: CARDS, to: bytes.length },
      ]),
      { block: REGISTER_BLOCK, bank: 0, from: CLOCK, to: MODE },
      { block: REGISTER_BLOCK, bank: 0, from: EVENT_WRITE_POINTER, to: EVENT_READ_POINTER + 2 },
      ...(hasFireByte ? [{ block: REGISTER_BLOCK, bank: 0, from: FIRE, to: FIRE + 1 }] : []),
    ];
  }

  /** Bank 0 of block A0: what exists once stands here, whatever the number of card banks. */
  get settings(): Buffer {
    return this.cardBanks[0];
  }

  bank(block: number, bank: number): Buffer | undefined {
    if (block === REGISTER_BLOCK) return bank === 0 ? this.registers : undefined;
    if (block !== SETTINGS_BLOCK) return undefined;
    return bank === 2 ? this.ring : this.cardBanks[bank];
  }

  /** Whether the map lets the server write that many bytes there. */
  isWritable({ block, bank, address }: Place, size: number): boolean {
    return this.#writable.some(
      (area) =>
        area.block === block && area.bank === bank && area.from <= address && address + size <= area.to,
    );
  }
}
