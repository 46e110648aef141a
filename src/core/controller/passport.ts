import { type BasicResponse, failure, ok } from "../../utils/response.ts";
import { cardLayoutOf } from "../cardLayout.ts";
import { type MessageKey, SystemMessage } from "../systemLogMessage.ts";
import { ControllerTypeNum, ControllerWebInterfaceTypes } from "../vantelTypes.ts";
import { log } from "./log.ts";
import type { Controller, ControllerInfo, Passport } from "./types.ts";

/** A reply that ends after the echo of the request: the converter answered, but no controller did. */
const EMPTY_LENGTH = 8;
const SHORTEST = 17;

/** Models with a web interface can have serial numbers of 24 bits, counted from a million times the type. */
const LONG_SERIAL_TYPES = ControllerWebInterfaceTypes;
const LONG_SERIAL_STEP = 1_000_000;

/** What the memory codes of short replies and of long ones stand for. */
const CELLS = [2048, 4096, 8192, 512];
const EXTENDED_CELLS = [undefined, 512, 1024, 2048, 4096];
const MOST_CELLS = 8192;

const WIEGAND = 0x11;

/**
 * Reads what a controller tells of itself. The reply, low bytes first:
 *
 *    5     address; bit 7 marks a wrong one
 *    6..7  serial number
 *    8     type
 *    9     bits 0..1 memory, 2 normal cards, 3 Wiegand, 4 joined banks, 6 two banks, 7 new events
 *   10..11 firmware version
 *   13..16 journal pointers, for writing and for reading
 *   17     11 in Wiegand mode
 *   18     bit 0 joined banks, 1 x2 mode, 2..7 abilities
 *   19     bit 3 long serial number, 4..7 memory
 *   21     third byte of a long serial number
 *
 * Older controllers end after byte 16 or later.
 */
export function parseControllerInfo(body: Uint8Array | null | undefined): BasicResponse<Passport> {
  if (!body || body.length === EMPTY_LENGTH)
    return refuse(
      "CONTROLLER_ERROR_NOT_FOUND_ON_BUS",
      "ERROR_PATH_NOT_FOUND",
      "Controller doesn't found on bus",
    );
  if (body.length < SHORTEST)
    return refuse(
      "CONTROLLER_PACKET_ERROR_WRONG_LENGTH",
      "ERROR_BAD_LENGTH",
      "Wrong controller length packet",
    );
  const bytes = Buffer.from(body);
  if (bit(bytes.readUInt8(5), 7))
    return refuse("CONTROLLER_ERROR_WRONG_ADRESS", "ERROR_PATH_NOT_FOUND", "Wrong controller Address");
  return ok("Pull controllers info done successfully", read(bytes));
}

function refuse(key: MessageKey, status: Parameters<typeof failure>[0], reason: string) {
  log.report("PARSE_CONTROLLER_INFO", key);
  return failure(status, `Pull controllers info done with errors. ${reason}`);
}

function read(body: Buffer): Passport {
  const flags = body.readUInt8(9);
  const modes = body.length > 18 ? body.readUInt8(18) : undefined;
  const isLong = modes !== undefined && body.length > 19;
  const isJoinMode = bit(isLong ? modes : flags, isLong ? 0 : 4);
  return {
    serial: serialOf(body),
    type: ControllerTypeNum[body.readUInt8(8)],
    memorySizeBits: cellsOf(body),
    flags: {
      isDoubleMode: isLong ? bit(modes, 1) : !bit(flags, 2),
      isWeigandMode: body.length > 17 ? body[17] === WIEGAND : bit(flags, 3),
      isJoinMode,
      hasTwoBanks: isJoinMode || bit(flags, 6),
      hasNewEvents: bit(flags, 7),
    },
    firmwareVersion: `${body.readUInt8(10)}.${body.readUInt8(11)}`,
    lastWrittenAddres: body.readUInt16LE(13),
    lastReadAddress: body.readUInt16LE(15),
    subFlags:
      modes === undefined
        ? undefined
        : {
            hasBlockMode: bit(modes, 2),
            hasDoubleTimezones: bit(modes, 3),
            hasDoubleCards: bit(modes, 4),
            hasExtendedRequest: bit(modes, 5),
            hasAntipassback: bit(modes, 6),
            hasBigTime: bit(modes, 7),
          },
  };
}

function serialOf(body: Buffer): number {
  const serial = body.readUInt16LE(6);
  const type = body.readUInt8(8);
  const isLong = body.length > 21 && LONG_SERIAL_TYPES.includes(type) && bit(body.readUInt8(19), 3);
  return isLong ? serial + (body.readUInt8(21) << 16) + type * LONG_SERIAL_STEP : serial;
}

function cellsOf(body: Buffer): number {
  const code = body.length > 19 ? body.readUInt8(19) >> 4 : 0;
  if (code >= EXTENDED_CELLS.length) return MOST_CELLS;
  return EXTENDED_CELLS[code] ?? CELLS[body.readUInt8(9) & 3] ?? MOST_CELLS;
}

function bit(byte: number, position: number): boolean {
  return ((byte >> position) & 1) === 1;
}

/** Takes over a new passport. What we count ourselves stays. */
export function withPassport(info: ControllerInfo, { serial, ...facts }: Passport): ControllerInfo {
  return { ...info, ...facts, idntifiersMaxQty: cardLayoutOf(facts).capacity };
}

/**
 * Stores the passport read from a controller's address. When another device has answered, the controller loses
 * that address until a scan finds it again: it would be given the cards of another door.
 */
export function pushBasicInfo(controller: Controller, passport: Passport | undefined): void {
  const error = passport ? takeOver(controller, passport) : "BASIC_INFO_PUSH_INFO_NULL";
  if (!error) return;
  log.report("BASIC_INFO_PUSH", error);
  controller.setErrorState(error, SystemMessage[error].message);
}

function takeOver(controller: Controller, passport: Passport): MessageKey | undefined {
  const { props } = controller;
  controller.info = withPassport(controller.info, passport);
  const isKnown = passport.serial > 0 && passport.type !== undefined;
  if (!isKnown || String(passport.serial) === String(props.serial)) return undefined;
  props.idOnBus = null;
  return "BASIC_INFO_PUSH_WRONG_SERIAL";
}
