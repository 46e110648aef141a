import { blockOf } from "../../firmwareFile.ts";
import { refusal } from "../../firmwareRefusal.ts";

/** How the files for a type of converter begin to name their device. The other types have loaders of their own. */
const FIRMWARE_DEVICE_SIGNATURES: Readonly<Record<string, string>> = {
  "K480-Vantel": "K480V2",
  "K480-WEB": "K480IPV2",
};

/*
 * A converter's file ends with a service zone, which names the device and closes with a zero byte, the length of that zone
 * and the length of the data area.
 */
const END = 8;
const LONGEST_ZONE = 1024;

/** The block with the service zone. It comes last. */
export const SERVICE_BLOCK = 999;

/** Throws why the file isn't for a converter of this type. */
export function checkConverterFile(file: Buffer, type: string | null = null): void {
  const expected = FIRMWARE_DEVICE_SIGNATURES[type ?? ""];
  if (!expected)
    throw refusal(`Прошивка этого типа конвертера не поддерживается [${type}]`, "BY_MAKER", { TYPE: type });
  const signature = firmwareServiceZoneSignature(file);
  if (signature?.toUpperCase().startsWith(expected)) return;
  const own = signature ?? "сигнатура не распознана";
  throw refusal(
    `Файл прошивки для другого прибора [${own}], требуется файл прибора [${expected}] для [${type}]`,
    "OTHER_DEVICE",
    { OWN: signature ?? "-", WANTED: expected },
  );
}

/** A controller would take such a file, too: it has no descriptor that tells what it is for. */
export function refuseConverterFile(file: Buffer): void {
  const signature = firmwareServiceZoneSignature(file) ?? "";
  const converters = Object.values(FIRMWARE_DEVICE_SIGNATURES);
  if (converters.some((one) => signature.toUpperCase().startsWith(one)))
    throw refusal(
      `Файл прошивки для другого прибора [${signature}], требуется файл контроллера`,
      "FOR_CONVERTER",
      { OWN: signature },
    );
}

/** The device that the file is for. */
export function firmwareServiceZoneSignature(file: Buffer): string | undefined {
  const [label = ""] = serviceZone(file)?.toString("latin1").split("\0") ?? [];
  return label.trim().split(" ")[0] || undefined;
}

/** Blocks are counted in the size that the loader asks for. */
export function readFirmwareBlock(
  file: Buffer,
  dataArea: Buffer,
  size: number,
  number: number,
): Uint8Array | undefined {
  const zone = number === SERVICE_BLOCK ? serviceZone(file) : undefined;
  return zone ? blockOf(zone, 0, size) : blockOf(dataArea, number * size, size);
}

function serviceZone(file: Buffer): Buffer | undefined {
  const end = file.length - END;
  const length = file.readUInt32LE(end);
  return length > 0 && length <= Math.min(LONGEST_ZONE, end) ? file.subarray(end - length, end) : undefined;
}
