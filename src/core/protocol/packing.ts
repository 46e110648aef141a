import { type REPLY_ORDER, REQUEST_ORDER } from "./wire.ts";

/*
 * A body travels in groups: 4 bytes without their top bits, and a fifth byte that holds those bits. Bytes that
 * could be taken for control characters are masked. The two directions differ in the place of the fifth byte
 * and in the order of its bits.
 */
interface Grouping {
  /** Where the byte with the top bits stands in its group, and where the data begin. */
  readonly topBits: number;
  readonly data: number;
  /** The bit that holds the top bit of each data byte. */
  readonly bits: readonly [number, number, number, number];
}

const requestGrouping: Grouping = { topBits: 0, data: 1, bits: [3, 2, 1, 0] };
const replyGrouping: Grouping = { topBits: 4, data: 0, bits: [0, 1, 2, 3] };

const MASK = 0xca;
const LOWEST_UNMASKED = 0x30;

const LENGTH = 1;

/** Fills the body up to whole groups with zeros. */
export function packRequest(body: Uint8Array): Uint8Array {
  const { topBits, data, bits } = requestGrouping;
  const packed = new Uint8Array(Math.ceil(body.length / 4) * 5);
  for (let group = 0; group < packed.length; group += 5) {
    const from = (group / 5) * 4;
    let top = 0;
    bits.forEach((bit, index) => {
      const byte = body[from + index] ?? 0;
      top |= (byte >> 7) << bit;
      packed[group + data + index] = masked(byte & 0x7f);
    });
    packed[group + topBits] = masked(top);
  }
  return packed;
}

function masked(byte: number): number {
  return byte < LOWEST_UNMASKED ? byte ^ MASK : byte;
}

/** The body of a reply, cut to its length byte; null when the packed bytes hold no whole body, or a damaged one. */
export function unpackReply(packed: Uint8Array): Uint8Array | null {
  if (packed.length % 5 !== 0) return null;
  // The top bits of four bytes. A broken bit above them changes two of these, and the checksum stays right.
  if (packed.some((byte, place) => place % 5 === replyGrouping.topBits && (byte ^ MASK) > 0x0f)) return null;
  const body = unpack(packed, replyGrouping);
  const length = body[LENGTH] ?? 0;
  return length <= body.length ? body.subarray(0, length) : null;
}

/** The body of one of our own requests. */
export function unpackRequest(packed: Uint8Array): Uint8Array {
  const body = unpack(packed, requestGrouping);
  return body.subarray(0, body[LENGTH]);
}

function unpack(packed: Uint8Array, { topBits, data, bits }: Grouping): Uint8Array {
  const unmasked = packed.map((byte) => (byte & 0x80 ? byte ^ MASK : byte));
  const body = new Uint8Array((packed.length / 5) * 4);
  for (let group = 0; group < packed.length; group += 5) {
    const top = unmasked[group + topBits] ?? 0;
    bits.forEach((bit, index) => {
      const byte = unmasked[group + data + index] ?? 0;
      body[(group / 5) * 4 + index] = byte | (((top >> bit) & 1) << 7);
    });
  }
  return body;
}

/* In frames of the higher commands the operation, the address and two bytes of the payload change places. */
const FIRST_MOVED = 4;
const LAST_MOVED = 7;

export function isReordered(command: number): boolean {
  return command > 0x1e;
}

/** The shortest body that can be reordered. */
export const REORDERED_LENGTH = LAST_MOVED + 1;

/** Puts a body into the order in which a request travels. */
export function toRequestOrder(body: Uint8Array): Uint8Array {
  const moved = new Uint8Array(body);
  REQUEST_ORDER.forEach((logical, index) => {
    moved[FIRST_MOVED + index] = body[logical] ?? 0;
  });
  return moved;
}

/** Puts a body into the order in which it is read. One that is too short stays as it came. */
export function toLogicalOrder(
  command: number,
  body: Uint8Array,
  order: typeof REQUEST_ORDER | typeof REPLY_ORDER,
): Uint8Array {
  if (!isReordered(command) || body.length < REORDERED_LENGTH) return body;
  const moved = new Uint8Array(body);
  order.forEach((logical, index) => {
    moved[logical] = body[FIRST_MOVED + index] ?? 0;
  });
  return moved;
}
