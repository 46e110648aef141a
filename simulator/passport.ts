import type { Registers } from "./registers.ts";

export const BANK_SIZES = [512, 1024, 2048, 4096, 8192];

interface Traits {
  readonly serial: number;
  readonly type: number;
  readonly cells: number;
  readonly modes: boolean;
  readonly twoBanks: boolean;
  readonly wiegand: boolean;
  readonly x2: boolean;
  readonly firmware: { readonly version: string };
}

/** What a controller tells of itself: the body of that reply from position 6 on. */
export function passport(traits: Traits, registers: Registers): Buffer {
  const size = BANK_SIZES.indexOf(traits.cells);
  const { eventWritePointer: written, eventReadPointer: read } = registers;
  // Types with a web interface have serial numbers of 24 bits, counted from a million times the type.
  const isLongSerial = traits.serial > 0xffff;
  const serial = isLongSerial ? traits.serial - traits.type * 1_000_000 : traits.serial;

  const bytes = Buffer.alloc(16);
  bytes.writeUInt16LE(serial & 0xffff, 0);
  bytes[2] = traits.type;
  bytes[3] =
    ([3, 3, 0, 1, 2][size] ?? 3) |
    (traits.x2 ? 0 : 0x04) |
    (traits.wiegand ? 0x08 : 0) |
    (traits.twoBanks ? 0x40 : 0) |
    (written === read ? 0 : 0x80);
  bytes.set(traits.firmware.version.split(".").map(Number), 4);
  bytes.writeUInt16LE(written, 7);
  bytes.writeUInt16LE(read, 9);
  bytes[11] = traits.wiegand ? 0x11 : 0;
  bytes[12] = (traits.x2 ? 0x02 : 0) | (traits.modes ? 0x24 : 0);
  bytes[13] = ((size + 1) << 4) | (isLongSerial ? 0x08 : 0);
  bytes[15] = serial >> 16;
  return bytes;
}
