import { setTimeout as delay } from "node:timers/promises";
import { Log } from "../utils/logger.ts";
import { messageLine } from "./systemLogMessage.ts";

export * from "./cardNumbers.ts";

const log = new Log("HELPERS", undefined);

export function parseVlidationError(failure: { errors?: { message: string }[] } | null | undefined): string {
  return failure?.errors?.map(({ message }) => message).join(", ") || "parse null error value";
}

/** Whether so much time has passed. A clock that was set back by more counts, too: whoever waits for it could wait for ever. */
export function timeDiff(first: number, second: number, target: number): boolean {
  return Math.abs(first - second) >= target;
}

/**
 * The instant of what happened at a time on a door's clock. We can't have heard of it before: a clock that is ahead, or
 * one whose zone isn't known, tells no more than that.
 */
export function instantAt(doorTime: number, offset: number | undefined, heardAt: number): number {
  return offset === undefined ? heardAt : Math.min(doorTime - offset, heardAt);
}

/** The server's time of day down to the millisecond, for lines that tell how long something takes. */
export function nowText(): string {
  const now = new Date();
  return `${now.toTimeString().slice(0, 8)}:${String(now.getMilliseconds()).padStart(3, "0")}`;
}

export function getRandomId(min: number, max: number): number {
  return min + Math.floor(Math.random() * (max - min));
}

export async function delayMs(ms: number): Promise<void> {
  await delay(ms);
}

/* Packed BCD: the tens in the upper four bits, the units in the lower four. */

export function DecToBCD(value: number): number {
  if (value > 99) throw "Invalid decimal value for convertion to BCD";
  return (Math.trunc(value / 10) << 4) + (value % 10);
}

export function BCDToDec(value: number): number {
  const tens = value >> 4;
  const units = value & 0x0f;
  if (tens > 9 || units > 9) throw "Invalid BCD value";
  return tens * 10 + units;
}

export function toHexString(bytes: Iterable<number> | null | undefined, delimiter = ""): string {
  if (!bytes) {
    const text = messageLine("HEX_STRING_ERROR");
    log.error(text);
    throw text;
  }
  return Array.from(bytes, (byte) => (byte & 0xff).toString(16).padStart(2, "0")).join(delimiter);
}

/* Times of day: milliseconds since midnight, shown as HH:MM. */

export function convertMilisecondsToStr<T extends { from: number; to: number }>(periods: T[]) {
  return periods.map((period) => ({ ...period, from: clockText(period.from), to: clockText(period.to) }));
}

export function convertStrToMilliseconds<T extends { from: string; to: string }>(periods: T[]) {
  return periods.map((period) => ({
    ...period,
    from: sinceMidnight(period.from),
    to: sinceMidnight(period.to),
  }));
}

export function clockText(ms: number): string {
  const minutes = Math.trunc(ms / 60_000);
  return [Math.trunc(minutes / 60), minutes % 60].map((part) => String(part).padStart(2, "0")).join(":");
}

function sinceMidnight(text: string): number {
  const [hours = "", minutes = ""] = text.split(":");
  return (Number.parseInt(hours, 10) * 3600 + Number.parseInt(minutes, 10) * 60) * 1000;
}
