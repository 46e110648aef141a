/**
 * The clock registers of a controller: seconds, minutes, hours, day of the week (Monday 1), day, month and year,
 * in BCD. They run from the machine's local time until somebody writes other values into them.
 */
export class Clock {
  readonly #registers: Buffer;
  readonly #now: () => number;
  readonly #shown: Buffer;
  #lead?: number;

  constructor(registers: Buffer, now: () => number) {
    this.#registers = registers;
    this.#now = now;
    this.#shown = Buffer.from(registers);
  }

  /** The wall-clock time as if it were UTC. Brings the registers up to date; nonsense in them stays. */
  read(): Date {
    const now = this.#now();
    if (!this.#registers.equals(this.#shown)) this.#lead = decode(this.#registers) - now;
    const time = new Date(now + (this.#lead ?? localLead(now)));
    if (!Number.isNaN(time.getTime())) encode(time).copy(this.#registers);
    this.#registers.copy(this.#shown);
    return time;
  }

  /** Month, day, hours, minutes and seconds, as the records of the journal hold them. */
  stamp(): number[] {
    this.read();
    return [5, 4, 2, 1, 0].map((position) => this.#registers.readUInt8(position));
  }
}

/** BCD as a number; a digit above 9 gives none. */
export function fromBcd(byte: number): number {
  const tens = byte >> 4;
  const ones = byte & 0x0f;
  return tens > 9 || ones > 9 ? Number.NaN : tens * 10 + ones;
}

function toBcd(value: number): number {
  return (Math.floor(value / 10) << 4) | (value % 10);
}

function localLead(now: number): number {
  return -new Date(now).getTimezoneOffset() * 60_000;
}

function decode(registers: Buffer): number {
  const [seconds = 0, minutes = 0, hours = 0, , day = 0, month = 0, year = 0] = [...registers].map(fromBcd);
  return Date.UTC(2000 + year, month - 1, day, hours, minutes, seconds);
}

function encode(time: Date): Buffer {
  const weekday = time.getUTCDay() || 7;
  return Buffer.of(
    ...[
      time.getUTCSeconds(),
      time.getUTCMinutes(),
      time.getUTCHours(),
      weekday,
      time.getUTCDate(),
      time.getUTCMonth() + 1,
      time.getUTCFullYear() % 100,
    ].map(toBcd),
  );
}
