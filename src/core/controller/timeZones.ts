import { attempt, type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { DecToBCD } from "../helpers.ts";
import {
  SETTINGS_BLOCK,
  TIMEZONE_COUNT,
  TIMEZONE_MODE_COUNT,
  TIMEZONE_SIZE,
  TIMEZONES_BASE_ADDRESS,
  TIMEZONES_MODE_BASE_ADDRESS,
  writeMemory,
} from "./memory.ts";
import type { Line, ZoneDescription, ZonePeriod } from "./types.ts";

/**
 * Writes a list of zones into the slots from the first one on; what stands in the slots behind them stays. Answers
 * with the result of every single write, and goes on after one that fails.
 */
export function writeTimePeriods(
  idOnBus: number | null,
  header: number,
  hasTwoBanks: boolean,
  zones: readonly ZoneDescription[],
  line: Line,
  isMode = false,
): Promise<BasicResponse<BasicResponse[]>> {
  return attempt(
    async () => {
      // A third mode zone would overwrite the first access zone.
      if (zones.length > (isMode ? TIMEZONE_MODE_COUNT : TIMEZONE_COUNT))
        return failure("ERROR_INVALID_PARAMETER", "Too many timezones in a list, normal less 7");
      if (zones.length === 0)
        return failure("ERROR_INVALID_PARAMETER", "No timezones in a list, normal less 7");
      const records = zones.map(fillTimePeriodToBuffer);
      const base = isMode ? TIMEZONES_MODE_BASE_ADDRESS : TIMEZONES_BASE_ADDRESS;
      const report: BasicResponse[] = [];
      for (const bank of hasTwoBanks ? [0, 1] : [0])
        for (const [slot, record] of records.entries()) {
          const address = base + slot * TIMEZONE_SIZE;
          report.push(await writeMemory(idOnBus, header, SETTINGS_BLOCK, bank, address, record, line));
        }
      if (!report.every(isOk)) return failure("ERROR", "Has errors when writing", report);
      return ok("Write schedule done successfully.", report);
    },
    (error) => failure("UNEXPTED_ERROR", String(error), error),
  );
}

/**
 * The record of a zone: days, start hour and minute, end hour and minute, mode, a delay that is always 0, and the
 * checksum without which the controller ignores mode and delay.
 */
export function fillTimePeriodToBuffer({ active, days, from, to, mode }: ZonePeriod): Uint8Array {
  const record = [active === true ? (days ?? 0) : 0, ...clock(from), ...clock(to), mode ?? 0, 0];
  return Uint8Array.of(...record, timeZoneCrc(record));
}

function clock(text: string | null): number[] {
  const [hours, minutes] = (text ?? "00:00").split(":");
  return [DecToBCD(Number(hours)), DecToBCD(Number(minutes))];
}

/** CRC-8 as on the 1-Wire bus: x^8 + x^5 + x^4 + 1, the lowest bit first. */
export function timeZoneCrc(bytes: Iterable<number>): number {
  let crc = 0;
  for (const byte of bytes)
    for (let bit = 0; bit < 8; bit++) {
      const isOdd = ((byte >> bit) ^ crc) & 1;
      crc = (crc >> 1) ^ (isOdd ? 0x8c : 0);
    }
  return crc;
}
