import { type BasicResponse, isOk, ok } from "../../utils/response.ts";
import { dataAreaOf } from "../firmwareFile.ts";
import { refusal } from "../firmwareRefusal.ts";
import {
  type ControllerFirmwareMethods,
  ControllerTypeNum,
  getControllerFirmwareMethod,
} from "../vantelTypes.ts";

/** Why a controller can't get its firmware over the bus. */
const otherMethods: Readonly<Record<Exclude<ControllerFirmwareMethods, "BUS">, string>> = {
  WEB: "обновляется через свой веб-интерфейс - загрузчик Vemo его не обслуживает",
  USB: "обновляется только по USB: подключите его к компьютеру, на появившемся диске VANTEL-NET запишите файл *.ROM в корень, безопасно извлеките диск и подайте питание - шинного загрузчика у модели нет",
  NFC: "не прошивается через загрузчик (COM/RS-485): производитель обновляет его по micro-USB с ПК или по NFC со смартфона (утилита Kolvar) - инструкции есть в окне прошивки этой модели",
  UNKNOWN:
    "не входит в список прошиваемых через загрузчик (руководство Miravo: W-2T Net/Net 8000/Net 16000, Solvo-II E K Net, Solvo-VI EH K Net) - обновите прибор программой производителя",
};

const refusals = { WEB: "BY_WEB_PAGE", USB: "BY_USB", NFC: "BY_NFC", UNKNOWN: "BY_MAKER" } as const;

/** Whether the loader of this type takes files over the bus. Answers the type. */
export function checkControllerFirmwareSupported(typeCode: number | null): BasicResponse<number> {
  if (typeCode === null)
    return refusal("Тип контроллера не распознан - прошивка загрузчиком недоступна", "UNKNOWN_TYPE");
  const name = `Контроллер [${typeName(typeCode)}]`;
  const method = getControllerFirmwareMethod(typeCode);
  if (method !== "BUS")
    return refusal(`${name} ${otherMethods[method]}`, refusals[method], { TYPE: typeName(typeCode) });
  return ok(`${name} прошивается через загрузчик`, typeCode);
}

/*
 * Before the data area a file can have a descriptor:
 *
 *   0   type of the controller
 *   1   major version
 *   2   minor version
 *   8   four pairs of serial numbers, from and to
 */
const SHORTEST_FILE = 8;
const SHORTEST_DESCRIPTOR = 4;
const RANGES = [8, 12, 16, 20];
const WHOLE_DESCRIPTOR = 24;

interface RomHeader {
  romType: number;
  verMajor: number;
  verMinor: number;
  /** Those of the controllers that may have the file; none when all may. */
  ranges: { low: number; high: number }[];
}

/** Answers nothing when the file has no descriptor. */
function parseControllerRomHeader(file: Buffer): RomHeader | undefined {
  if (file.length < SHORTEST_FILE) return undefined;
  const dataArea = dataAreaOf(file);
  const descriptor = file.subarray(0, isOk(dataArea) ? -dataArea.data.length : 0);
  if (descriptor.length < SHORTEST_DESCRIPTOR) return undefined;
  const [romType = 0, verMajor = 0, verMinor = 0] = descriptor;
  const range = (at: number) => ({ low: descriptor.readUInt16LE(at), high: descriptor.readUInt16LE(at + 2) });
  const ranges = descriptor.length < WHOLE_DESCRIPTOR ? [] : RANGES.map(range);
  return { romType, verMajor, verMinor, ranges };
}

/** Whether a file is for this type of controller, and for this one of them. */
export function checkControllerRomForDevice(file: Buffer, typeCode: number, serial: number): BasicResponse {
  const header = parseControllerRomHeader(file);
  if (!header) return ok("Firmware file has no descriptor - skipped device checks");
  const { romType, verMajor, verMinor, ranges } = header;
  const own = `[${typeName(romType)} v${verMajor}.${verMinor}]`;
  if (romType !== (typeCode & 0xff)) {
    const wanted = typeName(typeCode);
    const message = `Файл прошивки для другого прибора ${own}, требуется файл для [${wanted}]`;
    const values = { OWN: typeName(romType), WANTED: wanted };
    return refusal(message, "OTHER_DEVICE", values, "ERROR_INVALID_DATA");
  }
  if (ranges.length > 0 && !ranges.some(({ low, high }) => serial >= low && serial <= high)) {
    const admitted = ranges.map(({ low, high }) => `${low}-${high}`).join(", ");
    const message = `Серийный номер [${serial}] вне диапазонов файла прошивки [${admitted}]`;
    return refusal(message, "OTHER_SERIAL", { SERIAL: serial, ADMITTED: admitted }, "ERROR_INVALID_DATA");
  }
  return ok(`Firmware file for ${own} accepted`);
}

function typeName(typeCode: number): string {
  const type = typeCode & 0xff;
  return ControllerTypeNum[type] ?? `0x${type.toString(16)}`;
}
