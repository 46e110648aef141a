import { HEADER_BYTE, REPLY_ORDER, REQUEST_ORDER } from "../src/core/protocol/wire.ts";

/** Something that came in on a line. Text requests and damaged frames have only their bytes and the command. */
export interface Request {
  /** All that was received, with the terminator. */
  readonly bytes: Buffer;
  readonly command: number;
  readonly id?: number;
  readonly operation?: number;
  readonly address?: number;
  readonly payload?: Buffer;
}

export type Frame = Required<Request>;

const MASK = 0xca;
const FIRST_PLAIN = 0x30;

/** Frames of the network loader are filled up in another way, and its replies aren't reordered. */
const LOADER_COMMAND = 0x1d;
const LOADER_FILL = 0x20;

/**
 * Reads a framed request: command, body in groups of five bytes, `0D`. Throws an error that says what a device
 * would not take.
 *
 * The body: checksum, length, header byte, packet id, operation, address, payload.
 */
export function readFrame(bytes: Buffer): Frame {
  const unpacked = unpack(bytes.subarray(1, -1));
  const length = unpacked[1] ?? 0;
  if (length < 8 || Math.ceil(length / 4) * 4 !== unpacked.length) throw new Error("wrong length");
  const wire = unpacked.subarray(0, length);
  if (bytes[0] === LOADER_COMMAND && unpacked.subarray(length).some((fill) => fill !== LOADER_FILL))
    throw new Error("wrong fill");
  if (sum(wire) !== 0) throw new Error("wrong checksum");
  const body = Buffer.from(wire);
  REQUEST_ORDER.forEach((position, index) => {
    body[position] = wire.readUInt8(4 + index);
  });
  if (body[2] !== HEADER_BYTE) throw new Error("wrong header byte");
  return {
    bytes,
    command: bytes.readUInt8(0),
    id: body.readUInt8(3),
    operation: body.readUInt8(4),
    address: body.readUInt8(5),
    payload: body.subarray(6),
  };
}

/** The reply to a request, with what follows the address in its body. */
export function replyFrame({ command, id, operation, address }: Frame, content: Uint8Array): Buffer {
  const body = Buffer.of(0, 6 + content.length, HEADER_BYTE, id, operation, address, ...content);
  const wire = Buffer.from(body);
  if (command !== LOADER_COMMAND)
    REPLY_ORDER.forEach((position, index) => {
      wire[4 + index] = body.readUInt8(position);
    });
  wire[0] = 0xff - sum(wire);
  return Buffer.of(command, ...pack(wire), 0x0d);
}

/** In a request the first byte of a group holds the four top bits, that of the first data byte in bit 3. */
function unpack(packed: Buffer): Buffer {
  if (packed.length % 5 !== 0) throw new Error("wrong length");
  const plain = packed.map(unmask);
  const body = Buffer.alloc((packed.length / 5) * 4);
  for (let index = 0; index < body.length; index++) {
    const group = Math.floor(index / 4) * 5;
    const place = index % 4;
    const topBit = ((plain[group] ?? 0) >> (3 - place)) & 1;
    body[index] = (plain[group + 1 + place] ?? 0) | (topBit << 7);
  }
  return body;
}

/** In a reply the last byte of a group holds the four top bits, that of the first data byte in bit 0. */
function pack(body: Buffer): number[] {
  const packed: number[] = [];
  for (let group = 0; group < body.length; group += 4) {
    let topBits = 0;
    for (let place = 0; place < 4; place++) {
      const byte = body[group + place] ?? 0;
      topBits |= (byte >> 7) << place;
      packed.push(mask(byte & 0x7f));
    }
    packed.push(mask(topBits));
  }
  return packed;
}

function mask(byte: number): number {
  return byte < FIRST_PLAIN ? byte ^ MASK : byte;
}

function unmask(byte: number): number {
  const isMasked = byte > 0x7f;
  const plain = isMasked ? byte ^ MASK : byte;
  if (isMasked !== plain < FIRST_PLAIN) throw new Error("a byte that no packing gives");
  return plain;
}

function sum(bytes: Uint8Array): number {
  return bytes.reduce((total, byte) => total + byte, 0) & 0xff;
}
