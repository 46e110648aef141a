import { toHexString } from "../helpers.ts";
import { messageLine } from "../systemLogMessage.ts";
import { CMD_TYPE, isCommand } from "./commands.ts";
import { type ProtocolError, parseError } from "./errorCode.ts";
import { dump, logger } from "./log.ts";
import { toLogicalOrder, unpackReply } from "./packing.ts";
import { printable } from "./text.ts";
import { REPLY_ORDER } from "./wire.ts";

/** The fields of a reply. Those that a short reply doesn't reach are absent. */
interface IncomingFields {
  error: null;
  length: number | undefined;
  headerByte: number | undefined;
  id: number | undefined;
  opCode: number | undefined;
  addr: number | undefined;
  payload: Uint8Array;
}

export type IncomingDataPack = IncomingFields | { error: ProtocolError };

/** What came back for a request: a frame, an error reply or a text. Reading it never throws. */
export class VantelIncomingPacket {
  readonly cmdNumber: number;
  /** The body in the order in which it is read. A text of 8 bytes and more is reordered like a frame: read it from `raw`. */
  readonly dataPacketRaw: Uint8Array;
  readonly dataPacket: IncomingDataPack;

  constructor(readonly raw: Uint8Array | null | undefined) {
    this.cmdNumber = raw?.[0] || CMD_TYPE.ERROR;
    const body = parseIncomingData(raw);
    this.dataPacketRaw = toLogicalOrder(this.cmdNumber, body ?? new Uint8Array(), REPLY_ORDER);
    this.dataPacket = body ? parseDataPacket(this.dataPacketRaw, this.cmdNumber) : unreadable();
  }

  get hasError(): boolean {
    return this.dataPacket.error !== null;
  }

  getRawPacket(): Uint8Array | null | undefined {
    return this.raw;
  }

  getDataPacketRaw(): Uint8Array {
    return this.dataPacketRaw;
  }

  getDataPacket(): IncomingDataPack {
    return this.dataPacket;
  }
}

function unreadable(): IncomingDataPack {
  return { error: { code: "", desc: "Error parse incoming generic packet" } };
}

function parseIncomingData(reply: Uint8Array | null | undefined): Uint8Array | null {
  if (!reply) {
    logger.error(() => messageLine("PARSE_INCOMIG_DATA_ERROR_NULL"));
    return null;
  }
  if (reply[0] === CMD_TYPE.ERROR) {
    logger.error(() => messageLine("PARSE_INCOMIG_DATA_ERROR"));
    return reply;
  }
  if (!isCommand(reply[0])) {
    logger.verbose(() => `[simple answer]${printable(reply)}`);
    return reply;
  }
  const packed = reply.subarray(1, -1);
  if (packed.length % 5 !== 0) logger.warn(() => messageLine("UNPACK_GENERIC_PACKET_WARN"));
  const body = bodyOfFrame(reply);
  if (body) dump("<-", body);
  return body;
}

/** The body of a frame as it travelled; null when the frame is damaged. */
export function bodyOfFrame(frame: Uint8Array): Uint8Array | null {
  const body = unpackReply(frame.subarray(1, -1));
  const sum = body?.reduce((total, byte) => total + byte, 0) ?? 0;
  return sum % 256 === 0xff ? body : null;
}

function parseDataPacket(body: Uint8Array, cmdNumber: number): IncomingDataPack {
  if (cmdNumber === CMD_TYPE.ERROR) {
    const error = parseError(body);
    logger.error(
      () =>
        `${messageLine("PARSE_DATA_PACKET_ERROR_TYPE")} CMD: [${cmdNumber}] ERROR: [${error.code}: ${error.desc}] RAW: [${toHexString(body, ",")}]`,
    );
    return { error };
  }
  const [, length, headerByte, id, opCode, addr] = body;
  return { error: null, length, headerByte, id, opCode, addr, payload: body.subarray(6) };
}
