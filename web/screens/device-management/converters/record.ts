import type { ListedConverter } from "../../../../src/routes/converters.ts";

/** One that was only found on a line isn't in the system. */
export type ConverterRecord = ListedConverter;

/** How the row of a converter in the system is tinted. */
const tints: Record<string, string> = {
  UNDEFINED: "tr-danger",
  FORBIDDEN: "tr-danger",
  ERROR: "tr-danger",
  WRONGMODE: "tr-danger",
  DISACTIVE: "tr-disactive",
  DISCONNECTED: "tr-offline",
  DEVICE_MISMATCH: "tr-offline",
  WAITING_FOR_CONNECT: "tr-offline",
  CONNECTING: "tr-warning",
  WRONG_MODE_RECONNECTING: "tr-warning",
  BUSY: "tr-warning",
  CONNECTED: "tr-success",
};

/** Nothing is exchanged with the converter, so that it can be deleted. */
const idle = new Set([
  "UNDEFINED",
  "FORBIDDEN",
  "ERROR",
  "WRONGMODE",
  "DISACTIVE",
  "DISCONNECTED",
  "DEVICE_MISMATCH",
]);

export function tintOf({ inSystem, status }: ConverterRecord): string {
  return inSystem ? (tints[status ?? ""] ?? "") : "tr-info";
}

export function isDeletable({ status }: ConverterRecord): boolean {
  return idle.has(status ?? "");
}
