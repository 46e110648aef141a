import { type BasicResponse, ok } from "../utils/response.ts";
import { refusal } from "./firmwareRefusal.ts";

/**
 * Files with new firmware are addressed from their end. Their last four bytes tell how long the data area is, which runs
 * to the end of the file, those bytes included. Numbers have their lowest byte first.
 */
const LENGTH_SIZE = 4;

export function dataAreaOf(file: Buffer): BasicResponse<Buffer> {
  const length = file.readUInt32LE(file.length - LENGTH_SIZE);
  if (length > 0 && length <= file.length) return ok("The file has a data area", file.subarray(-length));
  const text = "Неверный формат файла прошивки (не читается base seek)";
  return refusal(text, "WRONG_FORMAT", {}, "ERROR_INVALID_DATA");
}

/** A block of exactly that size, filled with zeros behind the end of the bytes; none when it begins there. */
export function blockOf(bytes: Uint8Array, from: number, size: number): Uint8Array | undefined {
  if (from >= bytes.length) return undefined;
  const block = new Uint8Array(size);
  block.set(bytes.subarray(from, from + size));
  return block;
}
