import { CMD_TYPE, TERMINATOR } from "./commands.ts";
import { bodyOfFrame } from "./incomingPacket.ts";
import { packRequest, toRequestOrder } from "./packing.ts";
import { linesOf } from "./replyTo.ts";
import { isText, printable } from "./text.ts";
import { HEADER_BYTE } from "./wire.ts";

/** Fills the last group of the body. Neither the length nor the checksum counts it. */
const FILL = 0x20;
const GROUP = 4;

const ID = 3;
const NUMBER = 5;

/**
 * A frame for the loader of a network converter. It has the layout of all others, but travels in the order of the
 * higher commands, and is filled in a way of its own.
 */
export function buildFirmwareTcpPacket(
  opCode: number,
  addr: number,
  payload: ArrayLike<number>,
  packetId: number,
): Uint8Array {
  const fields = [0, 0, HEADER_BYTE, packetId, opCode, addr, ...Array.from(payload)];
  const body = new Uint8Array(Math.ceil(fields.length / GROUP) * GROUP).fill(FILL);
  body.set(fields);
  body[1] = fields.length;
  body[0] = -body.subarray(0, fields.length).reduce((sum, byte) => sum + byte, 0);
  return Uint8Array.of(CMD_TYPE.CONVERTER_FIRMWARE, ...packRequest(toRequestOrder(body)), TERMINATOR);
}

/**
 * What the loader says to the request with this id: the number of the block that it wants next, or a text, which is a
 * refusal. Late answers to others are passed over.
 */
export function firmwareTcpReplyBlockNo(received: Uint8Array, packetId: number): number | string | undefined {
  for (const line of linesOf(received)) {
    if (line.length <= 1) continue;
    if (line[0] === CMD_TYPE.ERROR || isText(line)) return printable(line.subarray(0, -1));
    const body = bodyOfFrame(line);
    if (body?.[ID] === packetId && body.length > NUMBER + 1) return Buffer.from(body).readUInt16LE(NUMBER);
  }
  return undefined;
}
