import { OP, TERMINATOR } from "./commands.ts";
import { dump, logger } from "./log.ts";
import {
  isReordered,
  packRequest,
  REORDERED_LENGTH,
  toLogicalOrder,
  toRequestOrder,
  unpackRequest,
} from "./packing.ts";
import { REQUEST_ORDER } from "./wire.ts";

const OPERATION = 4;
const ADDRESS = 5;

export interface OutgoingDataPack {
  headerByte: number;
  id: number;
  opCode: number;
  /** The controller's address on the bus; 0 for the converter itself. */
  addr: number;
  payload: ArrayLike<number>;
}

/** A request to a converter. */
export class VantelOutgoingPacket {
  readonly genericPacket: Uint8Array;

  constructor(
    readonly cmd: number,
    readonly dataPacket?: OutgoingDataPack,
  ) {
    this.genericPacket = fillVantelGenericPacket(cmd, dataPacket);
  }

  /** The bytes for the line. */
  getGenericFormat(): Uint8Array {
    return this.genericPacket;
  }
}

/** Whom a packed request is for. */
export function addressOf(request: Uint8Array): number | undefined {
  return bodyOf(request)[ADDRESS];
}

/** Whether a packed request does the same when it arrives twice. A door would open a second time. */
export function isRepeatable(request: Uint8Array): boolean {
  return bodyOf(request)[OPERATION] !== OP.OPEN_DOOR;
}

function bodyOf(request: Uint8Array): Uint8Array {
  const [command = 0] = request;
  return toLogicalOrder(command, unpackRequest(request.subarray(1, -1)), REQUEST_ORDER);
}

/**
 * A frame is the command, the packed body and the terminator. The body, before it is packed:
 *
 *   0  checksum, which makes the sum of the body 0
 *   1  length of the body
 *   2  header byte
 *   3  packet id
 *   4  operation
 *   5  address
 *   6  payload
 */
function fillVantelGenericPacket(cmd: number, dataPack?: OutgoingDataPack): Uint8Array {
  if (!dataPack) return Uint8Array.of(cmd, TERMINATOR);
  if (!dataPack.payload) throw new Error("Null payload");
  const body = layOut(cmd, dataPack);
  body[0] = -body.reduce((sum, byte) => sum + byte, 0);
  dump("->", body);
  return Uint8Array.of(cmd, ...packRequest(body), TERMINATOR);
}

function layOut(cmd: number, { headerByte, id, opCode, addr, payload }: OutgoingDataPack): Uint8Array {
  const fields = [0, 0, headerByte, id, opCode, addr, ...Array.from(payload)];
  if (isReordered(cmd) && fields.length < REORDERED_LENGTH) {
    logger.error("Invalid size after change byte");
    while (fields.length < REORDERED_LENGTH) fields.push(0);
  }
  fields[1] = fields.length;
  const body = Uint8Array.from(fields);
  return isReordered(cmd) ? toRequestOrder(body) : body;
}
