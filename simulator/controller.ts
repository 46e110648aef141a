import { type Card, CardBank, parseCard, storedCode } from "./cards.ts";
import { BusLoader } from "./firmware/busLoader.ts";
import { Firmware } from "./firmware/firmware.ts";
import { controllerRom, nextVersion, ROM_SIZE, typeName } from "./firmware/rom.ts";
import { Journal, type JournalRecord, RECORD_SIZE } from "./journal.ts";
import { ACCESS_ZONES, CARD_WRITE_POINTER, CARDS, FIRE, MAX_DATA, Memory } from "./memory.ts";
import { BANK_SIZES, passport } from "./passport.ts";
import { Registers } from "./registers.ts";
import { holds, ZONE_SIZE } from "./timeZone.ts";

export interface ControllerOptions {
  /** Its address on the bus, from 2 to 105. */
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

type Direction = "in" | "out";
type Verdict = "admitted" | "denied" | "unknown";

/** Taken off the bus; still listed by the converter, which tells that no answer comes; or listed, and it tells nothing. */
type Absence = "gone" | "mute" | "silent";

export interface ControllerStatus {
  /** How many seconds the lock opens, and how many it waits for the door to open and to close. */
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
/** The types that take new firmware over the bus. */
const LOADABLE_TYPES = [0x24, 0x25, 0x2b, 0x2f];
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
  readonly firmware: Firmware;
  /** Card cells that take no write any more. The converter then answers with an error. */
  readonly wornCells = new Set<number>();
  /** Where the journal can't be read any more, as byte offsets of records. There, too, the converter answers with an error. */
  readonly spoiltRecords = new Set<number>();

  readonly #complain: (what: string) => void;
  readonly #memory: Memory;
  readonly #registers: Registers;
  readonly #journal: Journal;
  readonly #cardBanks: readonly CardBank[];
  readonly #loader: BusLoader;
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

    this.#complain = complain;
    const complainOfFirmware = (what: string) => complain(`controller ${this.address}: ${what}`);
    this.firmware = new Firmware(typeName(this.type), "3.7", complainOfFirmware);
    this.firmware.on("start", () => this.restart());
    this.#loader = new BusLoader(this.firmware, complainOfFirmware);
    this.#memory = new Memory(this.cells, this.twoBanks, this.#hasFireByte);
    this.#registers = new Registers(this.#memory, this.modes, now);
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
    this.#registers.update();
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
    this.#registers.lastCard = stored;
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
    if (isAdmitted) this.#registers.releaseLock();
    return isAdmitted ? "admitted" : "denied";
  }

  /** The fire input. */
  fire(isOn: boolean): void {
    this.#evacuate(() => {
      this.#isFireSensed = isOn;
    }, [0x0303, 0x0002]);
  }

  /** It forgets that it was commanded into evacuation, and senses its fire input anew. */
  restart(): void {
    const isFireSensed = this.#isFireSensed;
    this.#isFireCommanded = false;
    this.#isFireSensed = false;
    if (this.#hasFireByte) this.#memory.registers.writeUInt8(FIRE_OFF, FIRE);
    this.#record(0x14, 0);
    this.fire(isFireSensed);
  }

  events(): JournalRecord[] {
    return this.#journal.list();
  }

  /** The cards of one card bank. */
  cards(bank = 0): Card[] {
    return this.#cardBanks[bank]?.list() ?? [];
  }

  get status(): ControllerStatus {
    const registers = this.#registers;
    const time = registers.update();
    const { settings } = this.#memory;
    return {
      lockTimes: [...settings.subarray(0, 3)].map((tenths) => tenths / 10),
      clock: Number.isNaN(time.getTime()) ? "not set" : time.toISOString().slice(0, 19),
      blockMode: BLOCK_MODES[registers.blockMode] ?? "normal",
      security: registers.isSecure,
      evacuation: this.#isEvacuating,
      lockReleased: registers.isLockReleased,
      eventWritePointer: registers.eventWritePointer,
      eventReadPointer: registers.eventReadPointer,
      cardWritePointer: settings.readUInt16BE(CARD_WRITE_POINTER),
    };
  }

  /** A file that its loader takes, with the next version. */
  rom(size = ROM_SIZE): Buffer {
    return controllerRom(this.type, nextVersion(this.firmware.version), size);
  }

  /** What its loader says to a frame with firmware. Most types have none on the bus. */
  load(order: Buffer, isRefused: boolean): Buffer | undefined {
    return LOADABLE_TYPES.includes(this.type) ? this.#loader.answer(order, isRefused) : undefined;
  }

  passport(): Buffer {
    return passport(this, this.#registers);
  }

  /** Whether a write touches a worn cell, or a read a spoilt record. */
  isImpossible(operation: number, payload: Buffer): boolean {
    const [bank = 0, block = 0, size = 0] = payload;
    if (block !== 0xa0 || payload.length < 5) return false;
    const address = payload.readUInt16BE(3);
    const touches = (from: number, to: number) => from < address + size && to > address;
    if (operation === Operation.read)
      return bank === 2 && [...this.spoiltRecords].some((record) => touches(record, record + RECORD_SIZE));
    const cells = operation === Operation.write ? this.#cardBanks[bank] : undefined;
    return (
      cells !== undefined &&
      [...this.wornCells].some((cell) => touches(cells.address(cell), cells.address(cell + 1)))
    );
  }

  /** Carries out a command from the bus and gives its answer. */
  execute(operation: number, payload: Buffer): Uint8Array {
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
        return this.#refuse(`unknown operation ${hex(operation)}`);
    }
  }

  #read(payload: Buffer): Uint8Array {
    if (payload.length !== 5) return this.#refuse("a read without a place");
    const [bank = 0, block = 0, size = 0] = payload;
    const address = payload.readUInt16BE(3);
    // Controllers without mode support hand out their journal six records at a time.
    const limit = bank === 2 && !this.#isModern ? MAX_DATA / 2 : MAX_DATA;
    if (size > limit) this.#complain(`controller ${this.address}: a read of ${size} bytes`);
    this.#registers.update();
    const bytes = this.#memory.bank(block, bank);
    if (!bytes) return this.#refuse(`a read from bank ${bank} of block ${hex(block)}`, Buffer.alloc(0));
    return bytes.subarray(address, address + Math.min(size, limit));
  }

  #write(payload: Buffer): Uint8Array {
    const data = payload.subarray(5);
    if (data.length === 0 || data.length !== payload[2]) return this.#refuse("a write of another length");
    const [bank = 0, block = 0] = payload;
    const address = payload.readUInt16BE(3);
    if (data.length > MAX_DATA) return this.#refuse(`a write of ${data.length} bytes`);
    if (!this.#memory.isWritable({ block, bank, address }, data.length))
      return this.#refuse(`a write to ${hex(address)} in bank ${bank} of block ${hex(block)}`);
    const isFireByte = block === 0xd0 && address === FIRE;
    if (isFireByte && data[0] !== FIRE_ON && data[0] !== FIRE_OFF)
      return this.#refuse(`fire byte ${data[0]}`);

    this.#memory.bank(block, bank)?.set(data, address);
    if (isFireByte) this.#commandFire(data[0] === FIRE_ON);
    if (block === 0xa0 && address >= CARDS) this.#countCards(bank, address, address + data.length);
    this.#registers.update();
    return DONE;
  }

  #openDoor([direction = 0]: Buffer): Uint8Array {
    if (direction > 1) return this.#refuse(`a door opened in direction ${direction}`);
    this.#record(0x08 + direction, 0);
    this.#registers.releaseLock();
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
    this.#registers.isSecure = state !== 0;
    return DONE;
  }

  #setBlockMode([, , mode = 0]: Buffer): Uint8Array {
    if (!this.modes) return REFUSED;
    this.#registers.update();
    if (mode > 3) return this.#refuse(`block mode ${mode}`, Buffer.of(this.#registers.blockMode));
    this.#registers.blockMode = mode;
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

  get #isEvacuating(): boolean {
    return this.#isFireCommanded || this.#isFireSensed;
  }

  #admits(access: number, bank: number): boolean {
    if (access === 0xff) return true;
    const time = this.#registers.update();
    const settings = this.#memory.cardBanks[bank] ?? this.#memory.settings;
    return [0, 1, 2, 3, 4, 5, 6].some((index) => {
      const address = ACCESS_ZONES + index * ZONE_SIZE;
      return (access >> index) & 1 && holds(settings.subarray(address, address + ZONE_SIZE), time);
    });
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
    this.#journal.append(code, word >> 8, word & 0xff, ...this.#registers.timeStamp);
  }

  /** The card write pointer rises with the highest card and never falls. Its two bytes end before the largest bank does. */
  #countCards(bank: number, from: number, to: number): void {
    const { settings } = this.#memory;
    const end = Math.min(this.#cardBanks[bank]?.endOfCards(from, to) ?? 0, 0xffff);
    if (end > settings.readUInt16BE(CARD_WRITE_POINTER)) settings.writeUInt16BE(end, CARD_WRITE_POINTER);
  }
}

function hex(value: number): string {
  return value.toString(16).toUpperCase().padStart(2, "0");
}
