import { toHexString } from "../helpers.ts";
import { ModuleLog } from "../moduleLog.ts";

export const log = new ModuleLog("CONVERTER");

/** The beginning of an answer that couldn't be read. */
export function rawText(answer: Uint8Array | null | undefined): string {
  return answer ? toHexString(answer.subarray(0, 32)) : "null";
}
