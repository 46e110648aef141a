import { Clock } from "./clock.ts";
import {
  ACCESS_ZONES,
  CLOCK,
  EVENT_READ_POINTER,
  EVENT_WRITE_POINTER,
  LAST_CARD,
  type Memory,
  MODE,
  MODE_ZONES,
} from "./memory.ts";
import { holds, modeOf, ZONE_SIZE } from "./timeZone.ts";

/** Parts of the mode byte. */
const SECURITY = 0x08;
const BLOCK_MODE = 0x30;
const LOCK = 0xc0;
const LOCK_RELEASED = 0x40;

/** The registers of a controller, kept up to date with what changes by itself: clock, lock and zoned mode. */
export class Registers {
  readonly #memory: Memory;
  readonly #hasModes: boolean;
  readonly #now: () => number;
  readonly #clock: Clock;
  #zonedMode = 0;
  #lockReleasedUntil = 0;

  constructor(memory: Memory, hasModes: boolean, now: () => number) {
    this.#memory = memory;
    this.#hasModes = hasModes;
    this.#now = now;
    this.#clock = new Clock(memory.registers.subarray(CLOCK, MODE), now);
  }

  /** Gives the wall-clock time as if it were UTC. */
  update(): Date {
    const time = this.#clock.read();
    this.#setMode(LOCK, this.#now() < this.#lockReleasedUntil ? LOCK_RELEASED : 0);
    const zonedMode = this.#modeByZones(time);
    if (zonedMode !== this.#zonedMode) this.blockMode = zonedMode;
    this.#zonedMode = zonedMode;
    return time;
  }

  /** Month, day, hours, minutes and seconds, as the records of the journal hold them. */
  get timeStamp(): number[] {
    return this.#clock.stamp();
  }

  get blockMode(): number {
    return (this.#mode & BLOCK_MODE) >> 4;
  }

  set blockMode(mode: number) {
    this.#setMode(BLOCK_MODE, mode << 4);
  }

  get isSecure(): boolean {
    return (this.#mode & SECURITY) !== 0;
  }

  set isSecure(isOn: boolean) {
    this.#setMode(SECURITY, isOn ? SECURITY : 0);
  }

  get isLockReleased(): boolean {
    return (this.#mode & LOCK) !== 0;
  }

  /** Opens the lock for its open time. */
  releaseLock(): void {
    this.#lockReleasedUntil = this.#now() + this.#memory.settings.readUInt8(0) * 100;
  }

  set lastCard(storedCode: Buffer) {
    this.#memory.registers.set(storedCode, LAST_CARD);
  }

  get eventWritePointer(): number {
    return this.#memory.registers.readUInt16BE(EVENT_WRITE_POINTER);
  }

  get eventReadPointer(): number {
    return this.#memory.registers.readUInt16BE(EVENT_READ_POINTER);
  }

  get #mode(): number {
    return this.#memory.registers.readUInt8(MODE);
  }

  #setMode(part: number, bits: number): void {
    this.#memory.registers[MODE] = (this.#mode & ~part) | bits;
  }

  /** The mode that a mode zone asks for now. A mode set by command lasts until this changes. */
  #modeByZones(time: Date): number {
    if (!this.#hasModes) return 0;
    for (let address = MODE_ZONES; address < ACCESS_ZONES; address += ZONE_SIZE) {
      const zone = this.#memory.settings.subarray(address, address + ZONE_SIZE);
      const mode = modeOf(zone);
      if (mode !== undefined && holds(zone, time)) return mode & 3;
    }
    return 0;
  }
}
