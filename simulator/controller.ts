import { type Card, CardBank, parseCard, storedCode } from "./cards.ts";
import { Clock } from "./clock.ts";
import type { Frame } from "./frame.ts";
import { Journal, type JournalRecord } from "./journal.ts";
import {
  ACCESS_ZONES,
  CARD_WRITE_POINTER,
  CARDS,
  CLOCK,
  EVENT_READ_POINTER,
  EVENT_WRITE_POINTER,
  FIRE,
  LAST_CARD,
  MAX_DATA,
  Memory,
  MODE,
  MODE_ZONES,
} from "./memory.ts";
import { BANK_SIZES, passport } from "./passport.ts";
import { holds, modeOf, ZONE_SIZE } from "./timeZone.ts";

export interface ControllerOptions {
  /** On the bus, 2 to 105. */
  readonly address: number;
  readonly serial: number;
  /** The type byte, 0x25 unless given. */
  readonly type?: number;
  /** Memory cells of 8 bytes in a bank: 512 (unless given), 1024, 2048, 4096 or 8192. */
  readonly cells?: number;
  /** Whether it knows fire, security and block mode, as most do. */
  readonly modes?: boolean;
  readonly twoBanks?: boolean;
  readonly wiegand?: boolean;
  readonly x2?: boolean;
}

export type Direction = "in" | "out";
export type Verdict = "admitted" | "denied" | "unknown";

/** Taken off the bus, or still listed by the converter but without an answer. */
export type Absence = "gone" | "mute";

export interface ControllerStatus {
  /** In seconds: how long the lock opens, and how long it waits for the door to open and to close. */
  readonly lockTimes: number[];
  readonly clock: string;
  readonly blockMode: "normal" | "block" | "free" | "wait";
  readonly security: boolean;
  readonly evacuation: boolean;
  readonly lockReleased: boolean;
  readonly eventWritePointer: number;
  readonly eventReadPointer: number;
  readonly cardWritePointer: number;
}

export const Operation = {
  read: 0x02,
  write: 0x03,
  openDoor: 0x07,
  fire: 0x12,
  security: 0x14,
  block: 0x16,
} as const;
const BLOCK_MODES = ["normal", "block", "free", "wait"] as const;
const FIRE_ON = 0x73;
const FIRE_OFF = 0x00;
const DONE = Buffer.of(0x55);
const REFUSED = Buffer.of(0x00);

/** A door controller: its memory, what it does by itself, and what happens at its door. */
export class Controller {
  address: number;
  absence?: Absence;
  readonly serial: number;
  readonly type: number;
  readonly cells: number;
  readonly modes: boolean;
  readonly twoBanks: boolean;
  readonly wiegand: boolean;
  readonly x2: boolean;

  readonly #now: () => number;
  readonly #complain: (what: string) => void;
  readonly #memory: Memory;
  readonly #clock: Clock;
  readonly #journal: Journal;
  readonly #cardBanks: readonly CardBank[];
  #zonedMode = 0;
  #lockReleasedUntil = 0;
  #isFireCommanded = false;
  #isFireSensed = false;

  constructor(options: ControllerOptions, now: () => number, complain: (what: string) => void) {
    this.address = options.address;
    this.serial = options.serial;
    this.type = options.type ?? 0x25;
    this.cells = options.cells ?? 512;
    this.modes = options.modes ?? true;
    this.twoBanks = options.twoBanks ?? false;
    this.wiegand = options.wiegand ?? false;
    this.x2 = options.x2 ?? false;
    if (!BANK_SIZES.includes(this.cells)) throw new RangeError(`No controller has ${this.cells} cells`);

    this.#now = now;
    this.#complain = complain;
    this.#memory = new Memory(this.cells, this.twoBanks, this.#hasFireByte);
    this.#clock = new Clock(this.#memory.registers.subarray(CLOCK, MODE), now);
    this.#journal = new Journal(this.#memory.ring, this.#memory.registers);
    this.#cardBanks = this.#memory.cardBanks.map((bank) => new CardBank(bank, this));
  }

  offline(absence: Absence = "gone"): void {
    this.absence = absence;
  }

  online(): void {
    this.absence = undefined;
  }

  /** The bytes of one bank, to read and to set. */
  memory(block: number, bank: number): Buffer {
    this.#update();
    const bytes = this.#memory.bank(block, bank);
    if (!bytes) throw new RangeError(`Controller ${this.address} has no such bank`);
    return bytes;
  }

  /** Stores a card in the lowest free cell of every card bank, or anew where it stands. Gives its cell. */
  put(card: string, access = 0xff): number {
    const code = parseCard(card);
    const cells = this.#cardBanks.map((bank, number) => {
      const cell = bank.find(code) ?? bank.findFree();
      if (cell === undefined) throw new Error(`Controller ${this.address} has no free cell`);
      bank.write(cell, code, access);
      this.#countCards(number, bank.address(cell), bank.address(cell + 1));
      return cell;
    });
    return cells[0] ?? 0;
  }

  /** A card at the reader. */
  badge(card: string, direction: Direction): Verdict {
    const code = parseCard(card);
    const stored = storedCode(code, this);
    this.#memory.registers.set(stored, LAST_CARD);
    this.#journal.append(0x55, 0x00, ...stored);

    const isExit = direction === "out" ? 1 : 0;
    const bankNumber = this.twoBanks ? isExit : 0;
    const bank = this.#cardBanks[bankNumber];
    const cell = bank?.find(code);
    if (!bank || cell === undefined) {
      this.#record(0x02 + isExit, 0);
      return "unknown";
    }
    const isAdmitted = this.#admits(bank.access(cell), bankNumber);
    this.#record((isAdmitted ? 0x04 : 0x06) + isExit, bank.address(cell));
    if (isAdmitted) this.#releaseLock();
    return isAdmitted ? "admitted" : "denied";
  }

  /** The fire input. */
  fire(isOn: boolean): void {
    this.#evacuate(() => {
      this.#isFireSensed = isOn;
    }, [0x0303, 0x0002]);
  }

  events(): JournalRecord[] {
    return this.#journal.list();
  }

  /** The cards of one card bank. */
  cards(bank = 0): Card[] {
    return this.#cardBanks[bank]?.list() ?? [];
  }

  get status(): ControllerStatus {
    const time = this.#update();
    const { registers, settings } = this.#memory;
    const mode = registers.readUInt8(MODE);
    return {
      lockTimes: [...settings.subarray(0, 3)].map((tenths) => tenths / 10),
      clock: Number.isNaN(time.getTime()) ? "not set" : time.toISOString().slice(0, 19),
      blockMode: BLOCK_MODES[this.#blockMode] ?? "normal",
      security: (mode & 0x08) !== 0,
      evacuation: this.#isEvacuating,
      lockReleased: mode >> 6 !== 0,
      eventWritePointer: registers.readUInt16BE(EVENT_WRITE_POINTER),
      eventReadPointer: registers.readUInt16BE(EVENT_READ_POINTER),
      cardWritePointer: settings.readUInt16BE(CARD_WRITE_POINTER),
    };
  }

  passport(): Buffer {
    return passport(this, this.#memory.registers);
  }

  /** Carries out a command from the bus and gives its answer. */
  execute({ operation, payload }: Frame): Uint8Array {
    switch (operation) {
      case Operation.read:
        return this.#read(payload);
      case Operation.write:
        return this.#write(payload);
      case Operation.openDoor:
        return this.#openDoor(payload);
      case Operation.fire:
        return this.#setFireMode(payload);
      case Operation.security:
        return this.#setSecurityMode(payload);
      case Operation.block:
        return this.#setBlockMode(payload);
      default:
        return this.#refuse(`unknown operation ${operation}`);
    }
  }

  #read(payload: Buffer): Uint8Array {
    if (payload.length !== 5) return this.#refuse("a read without a place");
    const [bank = 0, block = 0, size = 0] = payload;
    const address = payload.readUInt16BE(3);
    // Controllers without mode support hand out their journal six records at a time.
    const limit = bank === 2 && !this.#isModern ? MAX_DATA / 2 : MAX_DATA;
    if (size > limit) this.#complain(`controller ${this.address}: a read of ${size} bytes`);
    this.#update();
    const bytes = this.#memory.bank(block, bank);
    if (!bytes) return this.#refuse(`a read from bank ${bank} of block ${block}`, Buffer.alloc(0));
    return bytes.subarray(address, address + Math.min(size, limit));
  }

  #write(payload: Buffer): Uint8Array {
    const data = payload.subarray(5);
    if (data.length === 0 || data.length !== payload[2]) return this.#refuse("a write of another length");
    const [bank = 0, block = 0] = payload;
    const address = payload.readUInt16BE(3);
    if (data.length > MAX_DATA) return this.#refuse(`a write of ${data.length} bytes`);
    if (!this.#memory.isWritable({ block, bank, address }, data.length))
      return this.#refuse(`a write to address ${address} in bank ${bank} of block ${block}`);
    const isFireByte = block === 0xd0 && address === FIRE;
    if (isFireByte && data[0] !== FIRE_ON && data[0] !== FIRE_OFF)
      return this.#refuse(`fire byte ${data[0]}`);

    this.#memory.bank(block, bank)?.set(data, address);
    if (isFireByte) this.#commandFire(data[0] === FIRE_ON);
    if (block === 0xa0 && address >= CARDS) this.#countCards(bank, address, address + data.length);
    this.#update();
    return DONE;
  }

  #openDoor([direction = 0]: Buffer): Uint8Array {
    if (direction > 1) return this.#refuse(`a door opened in direction ${direction}`);
    this.#record(0x08 + direction, 0);
    this.#releaseLock();
    return DONE;
  }

  #setFireMode(states: Buffer): Uint8Array {
    if (!this.modes || this.#hasFireByte) return REFUSED;
    const [state = 0] = states;
    if (states.length !== 4 || state > 1 || states.some((other) => other !== state))
      return this.#refuse("a fire mode other than four times 0 or 1");
    this.#commandFire(state === 1);
    return DONE;
  }

  #setSecurityMode([, , state = 0]: Buffer): Uint8Array {
    if (!this.modes) return REFUSED;
    this.#setModeBits(0x08, state === 0 ? 0 : 0x08);
    return DONE;
  }

  #setBlockMode([, , mode = 0]: Buffer): Uint8Array {
    if (!this.modes) return REFUSED;
    this.#update();
    if (mode > 3) return this.#refuse(`block mode ${mode}`, Buffer.of(this.#blockMode));
    this.#setModeBits(0x30, mode << 4);
    return Buffer.of(mode);
  }

  #refuse(what: string, answer: Uint8Array = REFUSED): Uint8Array {
    this.#complain(`controller ${this.address}: ${what}`);
    return answer;
  }

  get #hasFireByte(): boolean {
    return this.type === 0x27;
  }

  get #isModern(): boolean {
    return this.modes || (this.type >= 0x28 && this.type <= 0x2f);
  }

  get #blockMode(): number {
    return (this.#memory.registers.readUInt8(MODE) >> 4) & 3;
  }

  get #isEvacuating(): boolean {
    return this.#isFireCommanded || this.#isFireSensed;
  }

  /** Brings the registers up to date with what changes by itself: clock, lock, and mode by the mode zones. */
  #update(): Date {
    const time = this.#clock.read();
    const isReleased = this.#now() < this.#lockReleasedUntil;
    this.#setModeBits(0xc0, isReleased ? 0x40 : 0);
    const zonedMode = this.#modeByZones(time);
    if (zonedMode !== this.#zonedMode) this.#setModeBits(0x30, zonedMode << 4);
    this.#zonedMode = zonedMode;
    return time;
  }

  /** The mode that a mode zone asks for now. A mode set by command lasts until this changes. */
  #modeByZones(time: Date): number {
    if (!this.modes) return 0;
    const zone = [0, 1]
      .map((index) => this.#zone(0, MODE_ZONES, index))
      .find((candidate) => modeOf(candidate) !== undefined && holds(candidate, time));
    return zone ? (modeOf(zone) ?? 0) & 3 : 0;
  }

  #admits(access: number, bank: number): boolean {
    if (access === 0xff) return true;
    const time = this.#clock.read();
    return [0, 1, 2, 3, 4, 5, 6].some(
      (index) => (access >> index) & 1 && holds(this.#zone(bank, ACCESS_ZONES, index), time),
    );
  }

  #zone(bank: number, base: number, index: number): Buffer {
    const address = base + index * ZONE_SIZE;
    return (this.#memory.cardBanks[bank] ?? this.#memory.settings).subarray(address, address + ZONE_SIZE);
  }

  #setModeBits(mask: number, bits: number): void {
    const { registers } = this.#memory;
    registers[MODE] = (registers.readUInt8(MODE) & ~mask) | bits;
  }

  #releaseLock(): void {
    this.#lockReleasedUntil = this.#now() + this.#memory.settings.readUInt8(0) * 100;
  }

  #commandFire(isOn: boolean): void {
    this.#evacuate(() => {
      this.#isFireCommanded = isOn;
    }, [0x0901, 0x0000]);
  }

  /** Each way into evacuation and out of it leaves one record, with flags of its own. */
  #evacuate(change: () => void, [entering, leaving]: [number, number]): void {
    const wasEvacuating = this.#isEvacuating;
    change();
    if (this.#isEvacuating !== wasEvacuating) this.#record(0x26, this.#isEvacuating ? entering : leaving);
  }

  #record(code: number, word: number): void {
    this.#journal.append(code, word >> 8, word & 0xff, ...this.#clock.stamp());
  }

  /** The card write pointer rises with the highest card and never falls. Its two bytes end before the largest bank does. */
  #countCards(bank: number, from: number, to: number): void {
    const { settings } = this.#memory;
    const end = Math.min(this.#cardBanks[bank]?.endOfCards(from, to) ?? 0, 0xffff);
    if (end > settings.readUInt16BE(CARD_WRITE_POINTER)) settings.writeUInt16BE(end, CARD_WRITE_POINTER);
  }
}
