import { fromBcd } from "./clock.ts";

/**
 * A time zone of a controller, 8 bytes: days (bit 0 Monday), start and end (hours and minutes in BCD), mode,
 * delay, and the CRC of the seven before it.
 */
export const ZONE_SIZE = 8;

/** Whether the zone holds at a wall-clock time. Its last minute belongs to it, and it may run past midnight. */
export function holds(zone: Buffer, time: Date): boolean {
  const [days = 0, ...rest] = zone;
  const [startHours = 0, startMinutes = 0, endHours = 0, endMinutes = 0] = rest.map(fromBcd);
  const start = startHours * 60 + startMinutes;
  const end = endHours * 60 + endMinutes;
  const minute = time.getUTCHours() * 60 + time.getUTCMinutes();
  const today = (time.getUTCDay() + 6) % 7;
  const isOn = (day: number) => ((days >> day) & 1) === 1;
  if (start <= end) return isOn(today) && minute >= start && minute <= end;
  return (isOn(today) && minute >= start) || (isOn((today + 6) % 7) && minute <= end);
}

/** The door mode that the zone asks for. Without the right checksum it asks for none. */
export function modeOf(zone: Buffer): number | undefined {
  return crc(zone.subarray(0, 7)) === zone[7] ? zone[5] : undefined;
}

/** CRC-8 of the 1-Wire bus. */
function crc(bytes: Buffer): number {
  let value = 0;
  for (const byte of bytes) {
    value ^= byte;
    for (let bit = 0; bit < 8; bit++) value = value & 1 ? (value >> 1) ^ 0x8c : value >> 1;
  }
  return value;
}
