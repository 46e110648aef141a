import { expect, test } from "vitest";
import { controllerRom, converterRom } from "../../../../simulator/firmware/rom.ts";
import { checkControllerFirmwareSupported, checkControllerRomForDevice } from "../../controllerClass.ts";
import { checkConverterFile, firmwareServiceZoneSignature } from "./converterFile.ts";
import { checkNetworkLoader } from "./networkLoader.ts";
import { parseBootloaderAsk, slipEncodeFrame } from "./serialLoader.ts";

const SIZE = 1000;
const messageOf = (check: () => unknown) => {
  try {
    return check();
  } catch (refusal) {
    return (refusal as Error).message;
  }
};

test.each([
  ["k480v2 2.1", "K480-Vantel", undefined],
  ["K480IPV2", "K480-Vantel", "другого прибора [K480IPV2], требуется файл прибора [K480V2]"],
  ["", "K480-WEB", "[сигнатура не распознана]"],
  ["K480IPV2", "K480-IP", "не поддерживается [K480-IP]"],
  ["K480IPV2", undefined, "не поддерживается [null]"],
])("a file for '%s' in a converter of the type %s: %s", (name, type, refusal) => {
  const message = messageOf(() => checkConverterFile(converterRom(name, "", SIZE), type));
  if (refusal) expect(message).toContain(refusal);
  else expect(message).toBeUndefined();
});

test("a service zone of an impossible length names no device", () => {
  const file = converterRom("K480V2", "2.1", 3000);
  for (const length of [0, 1025, 0xffffffff]) {
    file.writeUInt32LE(length, file.length - 8);
    expect(firmwareServiceZoneSignature(file)).toBeUndefined();
  }
});

test.each([
  ["3.0.75", 128 * 4096, undefined],
  ["4.0", SIZE, "через веб-интерфейс"],
  ["1.9", SIZE, "ниже 2.0"],
  ["", SIZE, "Не удалось определить версию"],
  ["2.0", 128 * 4096 + 2, "слишком велик"],
  ["2.0", 129, "последний блок из одного байта"],
])("a network converter of version '%s' and %i bytes: %s", (version, length, refusal) => {
  const message = messageOf(() => checkNetworkLoader(Buffer.alloc(length), version));
  if (refusal) expect(message).toContain(refusal);
  else expect(message).toBeUndefined();
});

const W2T_NET = 0x25;

function withRanges(...bounds: number[]): Buffer {
  const file = controllerRom(W2T_NET, "3.8", SIZE);
  for (const [index, bound] of bounds.entries()) file.writeUInt16LE(bound, 8 + 2 * index);
  return file;
}

test.each([
  ["its own", withRanges(), "OK", "[W-2T Net v3.8] accepted"],
  [
    "another type",
    controllerRom(0x3f, "1.2", SIZE),
    "ERROR_INVALID_DATA",
    "[0x3f v1.2], требуется файл для [W-2T Net]",
  ],
  [
    "a later series",
    withRanges(5000, 6000),
    "ERROR_INVALID_DATA",
    "[4682] вне диапазонов файла прошивки [5000-6000, 0-0, 0-0, 0-0]",
  ],
  ["the last of a series", withRanges(1, 4682), "OK", "accepted"],
  ["nobody in particular", withRanges().subarray(24), "OK", "no descriptor"],
])("a controller gets a file for %s", (_, file, status, message) => {
  const result = checkControllerRomForDevice(file, W2T_NET, 4682);
  expect(result).toMatchObject({ status, message: expect.stringContaining(message) });
});

test.each([
  [W2T_NET, "OK", "[W-2T Net] прошивается"],
  [0x28, "ERROR", "веб-интерфейс"],
  [0x27, "ERROR", "только по USB"],
  [0x2a, "ERROR", "по NFC"],
  [0x3f, "ERROR", "[0x3f] не входит в список"],
  [null, "ERROR", "не распознан"],
])("the type %s has a loader on the bus: %s", (type, status, message) => {
  const result = checkControllerFirmwareSupported(type);
  expect(result).toMatchObject({ status, message: expect.stringContaining(message) });
});

test("a loader's wish counts once it is complete, and the end byte only at the end", () => {
  for (const part of ["", "ASK", "ASK80 ", "ASK80 01", "ASK00 012", "ASKxy 012"])
    expect(parseBootloaderAsk(Buffer.from(part))).toBeUndefined();
  expect(parseBootloaderAsk(Buffer.from("..ASK80 012ASK"))).toEqual({ size: 128, adr: 12 });
  expect(Buffer.from(slipEncodeFrame(Uint8Array.of(1, 0xc0, 0xdb, 2))).toString("hex")).toBe(
    "01dbdcdbdd02c0",
  );
});
