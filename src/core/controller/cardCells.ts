import { type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { toHexString } from "../helpers.ts";
import { ACCESS_TYPE_SOURCE, type AccessTypeSource } from "../identifierClass.ts";
import { IdentifierModeFlags } from "../vantelTypes.ts";
import { CARD_SIZE, CARD_SIZE_X2 } from "./memory.ts";

/** Cards are cleared with the first of these; the others are in cells that were never written. */
const EMPTY = [0x55, 0x00, 0xff];

export interface CardInfo {
  /** Six bytes. */
  code: Uint8Array;
  /** The access byte. */
  timezones: number;
  /** None in x2 mode. */
  flags?: number;
}

/** A card read back from a controller, as our tables have it. */
export interface StoredCard extends CardAccess {
  /** In 12 hexadecimal digits, and the last 6 of them: older rows have no more. */
  number: string;
  shortNumber: string;
  modeType: number;
  access: number;
}

export interface CardAccess {
  active: 0 | 1;
  accessTypeSource: AccessTypeSource;
  activePeriodMask: number;
}

export function cardSize(isDoubleMode: boolean): number {
  return isDoubleMode ? CARD_SIZE_X2 : CARD_SIZE;
}

/** Reads a card cell. Wherever the lowest byte comes first only three count; Wiegand codes come out reversed. */
export function parseCardInfo(
  raw: Uint8Array,
  isDoubleMode: boolean,
  isWeigandMode: boolean,
): BasicResponse<CardInfo> {
  if (raw.length < cardSize(isDoubleMode))
    return failure("ERROR_INVALID_PARAMETER", "Given array is not a valid representation of card");
  const [b0 = 0, b1 = 0, b2 = 0, b3 = 0, b4 = 0, b5 = 0, flags = 0, access = 0] = raw;
  const done = "Parse Card Successfully";
  const short = Uint8Array.of(0, 0, 0, b2, b1, b0);
  if (isDoubleMode) return ok(done, { code: short, timezones: b3 });
  const code = isWeigandMode ? Uint8Array.of(b5, b4, b3, b2, b1, b0) : short;
  return ok(done, { code, timezones: access, flags });
}

/** Null for a cell that holds no card. */
export function parseCardMemoryCell(
  raw: Uint8Array | null | undefined,
  isDoubleMode: boolean,
  isWeigandMode: boolean,
): StoredCard | null {
  const cell = raw?.subarray(0, cardSize(isDoubleMode));
  if (!cell || isEmptyCardCell(cell)) return null;
  const card = parseCardInfo(cell, isDoubleMode, isWeigandMode);
  if (!isOk(card)) return null;
  const code = isWeigandMode && !isDoubleMode ? cell.subarray(0, 6) : card.data.code;
  if (isInvalidCardCode(code)) return null;
  const number = toHexString(code).toUpperCase();
  return {
    number,
    shortNumber: number.slice(-6),
    modeType: modeOf(card.data.flags ?? 0),
    access: card.data.timezones,
    ...accessByteToAccessRules(card.data.timezones),
  };
}

/** What a controller recognises the card of a cell by. */
export function codeOfCell(raw: Uint8Array): string {
  return Buffer.from(raw.subarray(0, raw.length === CARD_SIZE_X2 ? 3 : 6)).toString("hex");
}

export function isEmptyCardCell(raw: Uint8Array): boolean {
  return EMPTY.some((blank) => raw.every((byte) => byte === blank));
}

/** Codes that no card has, in all six bytes or in the low three. */
export function isInvalidCardCode(code: Uint8Array): boolean {
  return [0x00, 0xff].some((blank) => code.subarray(-3).every((byte) => byte === blank));
}

export function accessByteToAccessRules(access: number): CardAccess {
  const { NEVER, SCHEDULE, EVER } = ACCESS_TYPE_SOURCE;
  const accessTypeSource = access === 0 ? NEVER : access === 0xff ? EVER : SCHEDULE;
  return { active: access === 0 ? 0 : 1, accessTypeSource, activePeriodMask: access };
}

function modeOf(flags: number): number {
  const { BLOCKING, FUNCTIONAL, SHORT } = IdentifierModeFlags;
  return [BLOCKING, FUNCTIONAL].find((mode) => flags & (1 << mode)) ?? SHORT;
}

/** Whether its validity has ended. A time of 0, or none at all, never comes. */
export function isCardExpired({ validTo }: { validTo?: number | string | null }): boolean {
  const end = Number(validTo);
  return end > 0 && Number.isFinite(end) && end < Date.now();
}
