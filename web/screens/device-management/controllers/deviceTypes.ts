import type { ControllerRecord } from "./record.ts";

/* How a controller takes new firmware can be told from its model and from that of its converter. */

/** These models take it through the loader of their converter. The second is an older name of the first. */
const BusFirmwareTypeNames = new Set([
  "SOLVOIINET",
  "SOLVO2NET",
  "W2TNET",
  "W2TNET8000",
  "SOLVOVIEHKNET",
  "W2TNET16K",
  "W2TNET16000",
]);

const NfcUsbFirmwareTypeNames = new Set(["SOLVOVINFCNET", "SOLVOVINFCKNET"]);

/** "W-2T Net 8000" is "W2TNET8000". */
function NormalizeDeviceTypeName(type: string | null | undefined): string {
  return (type ?? "").toUpperCase().replace(/[^A-Z0-9]/g, "");
}

function IsWebInterfaceType(type: string | null | undefined): boolean {
  const name = NormalizeDeviceTypeName(type);
  // Converters of this series load the firmware into their controllers.
  return !name.startsWith("K480") && (name.startsWith("W2TWF") || /WEB|WIFI|MINI/.test(name));
}

export function IsWebInterfaceController({ type, converter }: ControllerRecord): boolean {
  return IsWebInterfaceType(type) || IsWebInterfaceType(converter.type);
}

export function IsBusFirmwareType(type: string | undefined): boolean {
  return BusFirmwareTypeNames.has(NormalizeDeviceTypeName(type));
}

export function IsUsbFirmwareController({ type }: ControllerRecord): boolean {
  return NormalizeDeviceTypeName(type) === "VANTELNET";
}

export function IsNfcUsbFirmwareController({ type }: ControllerRecord): boolean {
  return NfcUsbFirmwareTypeNames.has(NormalizeDeviceTypeName(type));
}
