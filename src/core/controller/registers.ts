/** One read, write or command each. Nothing is repeated here: the callers decide. */
import { BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { BCDToDec, DecToBCD } from "../helpers.ts";
import { OP, VantelIncomingPacket } from "../vantelProtocol.ts";
import { ControllerMode } from "../vantelTypes.ts";
import { answerOf, DONE, sendCommand } from "./command.ts";
import {
  CARD_WRITE_POINTER_ADDRESS,
  CONTROLLER_MODE_ADDRESS,
  CURRENT_TIME_ADDRESS,
  EVENT_READ_POINTER_ADDRESS,
  EVENT_WRITE_POINTER_ADDRESS,
  FIRE_MODE_ADDRESS,
  JOURNAL_REGISTERS_SIZE,
  REGISTER_BLOCK,
  readMemory,
  SETTINGS_BLOCK,
  TIME_PARAMS_BASE_ADDRESS,
  WORK_BLOCK_SIZE,
  writeMemory,
} from "./memory.ts";
import type { Line, LockTimes, ModeValues } from "./types.ts";

/** A controller that isn't on the bus has none. */
type BusAddress = number | null;

const WRITTEN = "Write memory block done successfully";

/** Stands for the status that a reply lacks. */
const NO_STATUS = 597;

/* Modes */

export async function writeFireModeState(
  idOnBus: BusAddress,
  header: number,
  state: 0 | 1,
  line: Line,
): Promise<BasicResponse> {
  // The state fills all four payload bytes, so 1 goes out as 01 01 01 01. An empty answer leaves
  // `status` at `NO_STATUS`, which differs from `DONE` and so ends in the failure below.
  const sent = await command(idOnBus, header, OP.FIRE_MODE_SET, [state, state, state, state], line);
  if (!isOk(sent)) return sent;
  const [status = NO_STATUS] = answerOf(sent.data);
  if (status !== DONE) return failure("ERROR_INVALID_HANDLE", `Write failed ${status}`, sent.data);
  return ok(WRITTEN, sent.data);
}

/**
 * The register takes values of its own: on is 0x73 here, while the command in `writeFireModeState`
 * takes 1.
 */
const FIRE_ON = 0x73;
const FIRE_OFF = 0x00;

export function writeFireModeMemory(
  idOnBus: BusAddress,
  header: number,
  isOn: boolean,
  line: Line,
): Promise<BasicResponse> {
  // One byte is enough for the register, unlike the four that the command repeats.
  const bytes = [isOn ? FIRE_ON : FIRE_OFF];
  return writeMemory(idOnBus, header, REGISTER_BLOCK, 0, FIRE_MODE_ADDRESS, bytes, line);
}

/** The reply repeats the mode. One of its two bits is enough to confirm it. */
export async function setBlockModeState(
  idOnBus: BusAddress,
  header: number,
  mode: number | string,
  line: Line,
): Promise<BasicResponse> {
  // An invalid mode is refused before anything is sent. A valid one may be text, so it becomes a
  // number before it goes into the third payload byte and into the comparison of bits.
  if (!ControllerMode.valid(mode)) return wrongParameters();
  const code = Number(mode);
  const sent = await command(idOnBus, header, OP.BASIC_MODE_SET, [0, 0, code], line);
  if (!isOk(sent)) return sent;
  const [reported] = answerOf(sent.data);
  // The XOR leaves a 1 for each bit that differs, and only two differing bits mean a refusal. For
  // code 2 (binary 10), a reported 1 (01) gives 11 and fails, while a reported 0 gives 10 and
  // passes. An empty answer fails too.
  const isChanged = reported !== undefined && ((reported ^ code) & 0b11) !== 0b11;
  if (!isChanged) return failure("ERROR_INVALID_HANDLE", "\u0421ontroller mode is not changed.", sent.data);
  return ok(WRITTEN, sent.data);
}

export async function setSecurModeState(
  idOnBus: BusAddress,
  header: number,
  isOn: boolean,
  line: Line,
): Promise<BasicResponse> {
  const sent = await command(idOnBus, header, OP.SECUTITY_MODE_SET, [0, 0, isOn ? 1 : 0], line);
  if (!isOk(sent)) return sent;
  // Any answer with at least one byte counts as success, whatever its value. This differs from
  // `writeFireModeState`, which compares the first byte with `DONE`.
  if (answerOf(sent.data).length === 0)
    return failure("ERROR_INVALID_HANDLE", `Write failed ${NO_STATUS}`, sent.data);
  return ok(WRITTEN, sent.data);
}

/** Takes the mode byte apart. */
export function parseModeInfo(mode: number): Required<Omit<ModeValues, "fireMode">> {
  // The lower four bits are single flags, the upper four are two fields of two bits. For example
  // 0x25 (binary 0010 0101) gives doorState 1, buttonState 0, doorBlock 1, securMode 0, blockMode
  // 2 and lockState 0.
  return {
    doorState: mode & 1,
    buttonState: (mode >> 1) & 1,
    doorBlock: (mode >> 2) & 1,
    securMode: (mode >> 3) & 1,
    blockMode: (mode >> 4) & 3,
    lockState: (mode >> 6) & 3,
  };
}

/* Door */

/** Opens the door: direction 0 to come in, 1 to go out. */
export async function setDoorState(
  idOnBus: BusAddress,
  header: number,
  direction: 0 | 1,
  line: Line,
): Promise<BasicResponse<undefined>> {
  const sent = await command(idOnBus, header, OP.OPEN_DOOR, [direction, 0], line);
  // Built anew instead of passed on, because the result type allows no data.
  if (!isOk(sent)) return new BasicResponse(sent.status, `Error set state. ${sent.message}`);
  // An error told by the converter is looked at before the status, so that its description reaches
  // the caller instead of the general text below.
  const { error } = sent.data.getDataPacket();
  if (error) return failure("ERROR", error.desc);
  const [status] = answerOf(sent.data);
  // A missing status is `undefined` and ends here as well.
  if (status !== DONE) return failure("ERROR_ACCESS_DENIED", "Set door state done with errors");
  return ok("Set door state done successfully");
}

/**
 * Answers in seconds, whereas `setLockParams` answers in tenths, so the two results can't be
 * compared directly.
 */
export async function getLockParams(
  idOnBus: BusAddress,
  header: number,
  line: Line,
): Promise<BasicResponse<LockTimes>> {
  const read = await readMemory(idOnBus, header, SETTINGS_BLOCK, 0, TIME_PARAMS_BASE_ADDRESS, 3, line);
  if (!isOk(read)) return new BasicResponse(read.status, read.message);
  // `Array.from` makes a plain array, which can hold fractions; a byte array would cut 0.5 down to
  // 0. The bytes 10, 5 and 100 become 1, 0.5 and 10 seconds.
  const seconds = Array.from(answerOf(read.data), (tenths) => tenths / 10);
  const [lockOpenTime, waitForOpenTime, waitForLoseTime] = seconds;
  // Compared with `undefined` because 0 is a valid time.
  if (lockOpenTime === undefined || waitForOpenTime === undefined || waitForLoseTime === undefined)
    return tooShort(seconds.length, 3);
  return ok(read.message, { lockOpenTime, waitForOpenTime, waitForLoseTime });
}

/** Takes seconds, and answers with the tenths of a second that it has written. */
export async function setLockParams(
  idOnBus: BusAddress,
  header: number,
  times: Record<keyof LockTimes, number | string>,
  line: Line,
): Promise<BasicResponse<LockTimes>> {
  const lockOpenTime = tenthsOf(times.lockOpenTime);
  const waitForOpenTime = tenthsOf(times.waitForOpenTime);
  const waitForLoseTime = tenthsOf(times.waitForLoseTime);
  // All three times are checked before the write, so one bad value leaves the controller's
  // settings untouched.
  if (lockOpenTime === undefined || waitForOpenTime === undefined || waitForLoseTime === undefined)
    return wrongParameters();
  const bytes = [lockOpenTime, waitForOpenTime, waitForLoseTime];
  const place = [SETTINGS_BLOCK, 0, TIME_PARAMS_BASE_ADDRESS] as const;
  const { status, message } = await writeMemory(idOnBus, header, ...place, bytes, line);
  // The times come along even if the write has failed, so a caller has to look at the status
  // before it relies on them.
  return new BasicResponse(status, message, { lockOpenTime, waitForOpenTime, waitForLoseTime });
}

/** In one byte, a longer time would become a short one. */
function tenthsOf(time: unknown): number | undefined {
  // Text must be plain decimal digits. Without this test `Number` would turn an empty text into 0
  // and accept forms such as "1e1". Null and undefined fail here too, as the texts "null" and
  // "undefined".
  if (typeof time !== "number" && !/^\d+(\.\d+)?$/.test(String(time))) return undefined;
  const seconds = Number(time);
  // 25.5 seconds make 255, the highest value of a byte. What is finer than a tenth is cut off:
  // 2.57 becomes 25. NaN fails both comparisons and gives `undefined`.
  return seconds >= 0 && seconds <= 25.5 ? Math.trunc(seconds * 10) : undefined;
}

/* Clock */

/** Sets the clock to a door time: the time of day on the wall, as if that were UTC. */
export function writeCurrentTime(
  idOnBus: BusAddress,
  header: number,
  doorTime: number,
  line: Line,
): Promise<BasicResponse> {
  return writeMemory(idOnBus, header, REGISTER_BLOCK, 0, CURRENT_TIME_ADDRESS, clockBytes(doorTime), line);
}

/** Seconds to year, with the day of the week (Monday is 1) behind the hours. */
function clockBytes(doorTime: number): number[] {
  // The door time already contains the offset of the zone, so only the UTC getters give the wall
  // time. The local ones would add the zone of the server.
  const time = new Date(doorTime);
  // The order is that of the registers, and `readClock` relies on it. Sunday is 0 in JavaScript
  // and becomes 7. Monday, 1 June 2026, 15:00:00 gives the BCD bytes 00 00 15 01 01 06 26.
  return [
    time.getUTCSeconds(),
    time.getUTCMinutes(),
    time.getUTCHours(),
    time.getUTCDay() || 7,
    time.getUTCDate(),
    time.getUTCMonth() + 1,
    time.getUTCFullYear() % 100,
  ].map(DecToBCD);
}

function readClock(bytes: Buffer) {
  // The gap skips the day of the week, which follows from the date. The month is counted from 0
  // afterwards, as `Date` does, and the two digits of the year are taken as 2000 to 2099.
  const [seconds = 0, minutes = 0, hours = 0, , day = 0, month = 0, year = 0] = bytes.subarray(0, 7);
  return {
    seconds: BCDToDec(seconds),
    minutes: BCDToDec(minutes),
    hours: BCDToDec(hours),
    day: BCDToDec(day),
    month: BCDToDec(month) - 1,
    year: BCDToDec(year) + 2000,
  };
}

/* Work block: clock, mode, journal pointers, last card */

export interface WorkBlock extends JournalRegisters {
  /**
   * Wall time of the door in separate fields, with January as month 0.
   */
  time: ReturnType<typeof readClock>;
  /** `parseModeInfo` takes it apart. */
  mode: number;
}

/** Byte offsets into the journal. */
export interface EventPointers {
  writeEventPointer: number;
  readEventPointer: number;
}

interface JournalRegisters extends EventPointers {
  /** The code of the last card presented, highest byte first. */
  lastReadCode: Uint8Array;
}

export function readInfoBatch(
  idOnBus: BusAddress,
  isHighestFirst: boolean,
  header: number,
  line: Line,
): Promise<BasicResponse<WorkBlock>> {
  // One read covers the whole block. The addresses of mode and pointers then serve as indices into
  // its bytes, which is right only as long as the block begins at address 0.
  const place = { address: CURRENT_TIME_ADDRESS, size: WORK_BLOCK_SIZE };
  return readRegisters(idOnBus, header, place, line, "Read Info Batch successfully", (bytes) => ({
    time: readClock(bytes),
    ...journalRegisters(bytes.subarray(EVENT_WRITE_POINTER_ADDRESS), isHighestFirst),
    mode: bytes.readUInt8(CONTROLLER_MODE_ADDRESS),
  }));
}

export function readPointer(
  idOnBus: BusAddress,
  isHighestFirst: boolean,
  header: number,
  line: Line,
): Promise<BasicResponse<JournalRegisters>> {
  // The read starts at the write pointer, so the bytes lie as `journalRegisters` expects them,
  // without the cut that `readInfoBatch` has to make.
  const place = { address: EVENT_WRITE_POINTER_ADDRESS, size: JOURNAL_REGISTERS_SIZE };
  return readRegisters(idOnBus, header, place, line, "Read pointers successfully", (bytes) =>
    journalRegisters(bytes, isHighestFirst),
  );
}

export function writeEventReadPointer(
  idOnBus: BusAddress,
  header: number,
  pointer: number,
  line: Line,
): Promise<BasicResponse> {
  // Highest byte first, as `journalRegisters` reads it back: 320 becomes 0x01 0x40. Bits above the
  // sixteenth are dropped.
  const bytes = [(pointer >> 8) & 0xff, pointer & 0xff];
  return writeMemory(idOnBus, header, REGISTER_BLOCK, 0, EVENT_READ_POINTER_ADDRESS, bytes, line);
}

/** A failure carries the converter's own error, if it has told one. */
async function readRegisters<T>(
  idOnBus: BusAddress,
  header: number,
  { address, size }: { address: number; size: number },
  line: Line,
  done: string,
  decode: (bytes: Buffer) => T,
): Promise<BasicResponse<T>> {
  const read = await readMemory(idOnBus, header, REGISTER_BLOCK, 0, address, size, line);
  if (!isOk(read)) {
    // The data of a failed read needn't be a packet, hence the check before it is asked for an
    // error.
    const error = read.data instanceof VantelIncomingPacket ? read.data.getDataPacket().error : undefined;
    return failure("ERROR_INVALID_HANDLE", read.message, error);
  }
  const bytes = Buffer.from(answerOf(read.data));
  // Must come before `decode`: `readClock` would take missing bytes for zeros, and the reads of
  // pointers would throw.
  if (bytes.length < size) return tooShort(bytes.length, size);
  try {
    return ok(done, decode(bytes));
  } catch {
    // An erased clock holds no decimal digits.
    return failure("UNEXPTED_ERROR", "readInfoBatch get error");
  }
}

function tooShort(length: number, expected: number): BasicResponse<never> {
  return failure("ERROR_INVALID_HANDLE", `Read ${length} bytes instead of ${expected}`);
}

/**
 * Expects the write pointer at byte 0, the read pointer at byte 2 and the card code from byte 4 to
 * the end.
 */
function journalRegisters(bytes: Buffer, isHighestFirst: boolean): JournalRegisters {
  return {
    writeEventPointer: bytes.readUInt16BE(0),
    readEventPointer: bytes.readUInt16BE(2),
    lastReadCode: lastCode(bytes.subarray(4), isHighestFirst),
  };
}

/** Where the lowest byte comes first only three count. */
function lastCode(stored: Buffer, isHighestFirst: boolean): Uint8Array {
  // Copies the bytes, so the code doesn't share memory with the buffer of the reply.
  if (isHighestFirst) return Uint8Array.from(stored);
  // Brings the code into the same order as above, filled up with zeros to six bytes: stored 0c b1
  // a2 becomes 00 00 00 a2 b1 0c.
  return Uint8Array.of(0, 0, 0, stored.readUInt8(2), stored.readUInt8(1), stored.readUInt8(0));
}

/* Cards */

/** The address just past the last card cell that the controller counts. */
export async function readLastIdentifierPointer(
  idOnBus: BusAddress,
  header: number,
  line: Line,
): Promise<BasicResponse<number>> {
  const read = await readMemory(idOnBus, header, SETTINGS_BLOCK, 0, CARD_WRITE_POINTER_ADDRESS, 2, line);
  if (!isOk(read)) return read as BasicResponse<never>;
  const [high, low] = answerOf(read.data);
  // A zero byte is valid, so only missing bytes count as a wrong size.
  if (high === undefined || low === undefined)
    return failure("ERROR_BAD_LENGTH", "Read last pointer idenfiers. Wrong response size");
  // The bytes 0x01 and 0x40 give 320.
  return ok("Pull cards pointer successfully", (high << 8) | low);
}

async function command(
  idOnBus: BusAddress,
  header: number,
  opCode: number,
  payload: number[],
  line: Line,
): Promise<BasicResponse<VantelIncomingPacket>> {
  // Without an address nothing goes to the line. The check is for null alone, so an address of 0
  // is passed on.
  return idOnBus === null ? wrongParameters() : sendCommand(idOnBus, header, opCode, payload, line);
}

function wrongParameters(): BasicResponse<never> {
  return failure("ERROR_INVALID_PARAMETER", "Wrong incoming parameters");
}
