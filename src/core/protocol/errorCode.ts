import { CMD_TYPE, TERMINATOR } from "./commands.ts";

export const ErrorCodeNames = {
  INVALID_CHECKSUM: "INVALID_CHECKSUM",
  UNKNOWN_CONTROLLER: "UNKNOWN_CONTROLLER",
  INVALID_COMMAND_TYPE: "INVALID_COMMAND_TYPE",
  CONVETER_UNKNOWN_ERROR: "CONVETER_UNKNOWN_ERROR",
  UNKONW_ERR: "UNKONW_ERR",
} as const;

export interface ProtocolError {
  /** A name of `ErrorCodeNames`; empty when the reply can't be read at all. */
  code: keyof typeof ErrorCodeNames | "";
  desc: string;
}

const errors = new Map<string, ProtocolError>([
  ["HH", { code: "INVALID_CHECKSUM", desc: "Invalid checksum or transformation" }],
  ["HC", { code: "UNKNOWN_CONTROLLER", desc: "Unknown controller" }],
  ["HJ", { code: "INVALID_COMMAND_TYPE", desc: "Invalid command type (first byte)" }],
]);

export function getError(text: string): ProtocolError {
  return { ...(errors.get(text) ?? { code: "CONVETER_UNKNOWN_ERROR", desc: "Converter unknown error" }) };
}

/** Decodes an error reply: the byte 02, the code as text and the terminator. */
export function parseError(reply: Uint8Array): ProtocolError {
  const end = reply.indexOf(TERMINATOR);
  const text = reply.subarray(0, end < 0 ? undefined : end).filter((byte) => byte !== CMD_TYPE.ERROR);
  return getError(Buffer.from(text).toString("latin1").trim());
}
