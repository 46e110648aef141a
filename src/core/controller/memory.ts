import { type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { OP, type VantelIncomingPacket } from "../vantelProtocol.ts";
import { answerOf, DONE, sendCommand } from "./command.ts";
import { log } from "./log.ts";
import type { Line } from "./types.ts";

/* Block A0: the settings, and the cards behind them. A controller with two banks has zones and cards in both. */

export const SETTINGS_BLOCK = 0xa0;
export const TIME_PARAMS_BASE_ADDRESS = 0x0000;
export const TIMEZONES_MODE_BASE_ADDRESS = 0x0068;
export const TIMEZONE_MODE_COUNT = 2;
export const TIMEZONES_BASE_ADDRESS = 0x0078;
export const TIMEZONE_COUNT = 7;
export const TIMEZONE_SIZE = 8;
export const CARD_WRITE_POINTER_ADDRESS = 0x00be;

/* Block D0: the registers. */

export const REGISTER_BLOCK = 0xd0;
export const CURRENT_TIME_ADDRESS = 0x0000;
/** Clock, mode byte, journal pointers and last card follow each other. */
export const WORK_BLOCK_SIZE = 18;
export const CONTROLLER_MODE_ADDRESS = 0x0007;
export const EVENT_WRITE_POINTER_ADDRESS = 0x0008;
export const EVENT_READ_POINTER_ADDRESS = 0x000a;
/** The pointers and the last card. */
export const JOURNAL_REGISTERS_SIZE = 10;
export const FIRE_MODE_ADDRESS = 0x0015;

/** The end of the largest bank. An address behind it would lose its top bit, and lead to the settings. */
const MEMORY_END = 0x10000;

/** Bytes that one command moves at most. */
const MAX_PACKET_SIZE = 96;

/** Reads up to 96 bytes. `answerOf` finds them in the reply; whether all have come is for the caller to check. */
export async function readMemory(
  idOnBus: number | null,
  header: number,
  block: number,
  bank: number,
  address: number,
  size: number,
  line: Line,
): Promise<BasicResponse<VantelIncomingPacket>> {
  if (!isBlock(block)) return failure("ERROR_INVALID_PARAMETER", "Invalid block type");
  if (idOnBus === null) return failure("ERROR_INVALID_PARAMETER", "Wrong id, null");
  const place = [bank, block, size, address >> 8, address & 0xff];
  const read = await sendCommand(idOnBus, header, OP.READ, place, line);
  if (!isOk(read)) return read;
  if (read.data.hasError) return failure("ERROR_INVALID_HANDLE", "Read block done with error.", read.data);
  return ok("Read memory block done successfully", read.data);
}

/** Writes up to 96 bytes. */
export async function writeMemory(
  idOnBus: number | null,
  header: number,
  block: number,
  bank: number,
  address: number,
  bytes: ArrayLike<number>,
  line: Line,
): Promise<BasicResponse<VantelIncomingPacket>> {
  if (!isBlock(block)) return failure("ERROR_INVALID_PARAMETER", "Invalid block type", {});
  if (bytes.length > MAX_PACKET_SIZE) {
    const details = ` CURRENT: [${bytes.length}]  MAX: [${MAX_PACKET_SIZE}]`;
    log.report("WRITE_MEMORY", "DATA_LENGTH_ERROR_OVERHEAD", details);
    return failure("ERROR_INVALID_DATA", `Data length to large. Max: ${MAX_PACKET_SIZE} bytes`);
  }
  if (address + bytes.length > MEMORY_END) return failure("ERROR_INVALID_PARAMETER", "Wrong address");
  if (idOnBus === null) return failure("ERROR_INVALID_PARAMETER", "Wrong id, null");
  const payload = [bank, block, bytes.length, address >> 8, address & 0xff, ...Array.from(bytes)];
  const written = await sendCommand(idOnBus, header, OP.WRITE, payload, line);
  if (!isOk(written)) return written;

  const reply = written.data;
  if (reply.hasError) return failure("ERROR", "Write failed, response has error", reply.getDataPacket());
  const [status] = answerOf(reply);
  if (status === undefined)
    return failure("ERROR_BAD_LENGTH", "Write failed, wrong response packet lentgh", reply);
  if (status !== DONE) return failure("ERROR_INVALID_HANDLE", `Write failed ${status}`, reply);
  return ok("Write memory block done successfully", reply);
}

function isBlock(block: number): boolean {
  return block === SETTINGS_BLOCK || block === REGISTER_BLOCK;
}
