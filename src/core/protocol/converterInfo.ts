import { type BasicResponse, failure, ok } from "../../utils/response.ts";
import { TERMINATOR } from "./commands.ts";

/** How a converter describes itself. */
export interface ConverterInfo {
  type: string | undefined;
  serial: string | undefined;
  /** Empty in the short reply. */
  firmwareVersion: string | undefined;
  /** A word in the full description, digits in the short reply. */
  mode: string | undefined;
}

/** A line as a device tells it: no longer than what a column holds, and without what could forge lines in a log. */
export function deviceText(line: string): string {
  return line.replace(/\p{Cc}/gu, "").slice(0, 255);
}

/** Reads the lines that answer a request for the full description. Older converters write 7 of them, newer ones 3. */
export function parseConverterFullInfo(reply: Uint8Array | null | undefined): BasicResponse<ConverterInfo> {
  if (!reply || reply.length < 6) return failure("ERROR_INVALID_DATA", "error incoming raw is null", {});
  const text = Buffer.from(reply.subarray(reply[0] === TERMINATOR ? 1 : 0)).toString();
  const lines = text.split("\r\n").map(deviceText);
  const title = (lines[0] ?? "").replace("W-2T WEB mini", "W2T-WEB mini");
  if (lines.length < 3)
    return failure("ERROR_INVALID_DATA", "incoming raw is not a full converter info", { raw: title });
  if (lines.length === 5 || lines.length === 6)
    return failure("ERROR_INVALID_DATA", "error incoming raw is incomplete", {});

  const words = title.split(" ");
  const isLong = lines.length > 6;
  return ok("Parse done successfully", {
    type: isLong ? words[0] : shortType(words),
    serial: words[2]?.replace("S/N:", "") ?? "",
    firmwareVersion: lines[isLong ? 4 : 1]?.split(" ")[1],
    mode: lines[isLong ? 6 : 2]?.split(" ")[3],
  });
}

function shortType([name = "", second, third]: string[]): string {
  const type = second === undefined || second === "converter" ? name : `${name} ${second}`;
  return third === "mini" ? `${type} mini` : type;
}

/** Reads the line that answers a request for serial number and mode: `K480-Vantel S/N:00214,Mode:1`. */
export function parseConverterSmallInfo(
  reply: Uint8Array | string | null | undefined,
): BasicResponse<ConverterInfo> {
  if (!reply?.length) return failure("ERROR_INVALID_DATA", "error incoming raw is null", {});
  const text = typeof reply === "string" ? reply : Buffer.from(reply).toString();
  const line = deviceText(text.split(/[\r\n]+/).find((candidate) => candidate.trim()) ?? "");
  const [, type, serial] = /^(.*?)S\/N:([^,]+)/is.exec(line) ?? [];
  if (!serial?.trim())
    return failure("ERROR_INVALID_DATA", "Can't parse small converter info", { raw: line });
  return ok("Parse done successfully", {
    type: type?.trim(),
    serial: serial.trim(),
    firmwareVersion: "",
    mode: /Mode:\s*(\d+)/i.exec(line)?.[1],
  });
}
