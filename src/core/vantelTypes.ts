/**
 * The vocabulary of the devices. These values are stored in databases, reported by converters and written into
 * controllers, so that none of them can change.
 */

/** Finds the name of a number in a table. The number may come as text, from a request or a database. */
export function nameFinder<Name extends string>(table: Readonly<Record<Name, number>>) {
  const names = new Map(Object.entries(table).map(([name, code]) => [String(code), name as Name]));
  return (code: unknown): Name | undefined => names.get(String(code));
}

/* Lines */

export const LineType = {
  /** We connect to the converter's port. */
  TCP: "TCP",
  /** Only searches are sent so. */
  UDP: "UDP",
  SERIAL: "SERIAL",
  /** The converter dialled in to us. */
  SERVER: "SERVER",
  PROXY: "PROXY",
} as const;

export type LineType = keyof typeof LineType;

/** What a USB serial device is. */
export const DeviceRole = { CONVERTER: "CONVERTER", READER: "READER", CONTROLLER: "CONTROLLER" } as const;

export type DeviceRole = keyof typeof DeviceRole;

/* Converters */

export const ConverterType = {
  K480: 0,
  K480IP: 1,
  K480WEB: 2,
  W2TWEB: 3,
  Solvo2WiFi: 4,
  W2TWEB_BT: 5,
  Solvo6WiFi: 6,
  W2tWiFi: 7,
  Solvo2EhWeb: 8,
  Solvo6EhWeb: 9,
  W2tMini: 10,
  Undefined: 0xff,
} as const;

export type ConverterType = (typeof ConverterType)[keyof typeof ConverterType];

const reportedTypes = new Map<string | null | undefined, ConverterType>([
  ["K480-Vantel", ConverterType.K480],
  ["K480-IP", ConverterType.K480IP],
  ["K480-WEB", ConverterType.K480WEB],
  ["W2T-WEB", ConverterType.W2TWEB],
  ["Solvo-II WiFi", ConverterType.Solvo2WiFi],
  ["W2T-WEB_BT", ConverterType.W2TWEB_BT],
  ["W2T-WEB_BT converter", ConverterType.W2TWEB_BT],
  ["Solvo-VI WiFi", ConverterType.Solvo6WiFi],
  ["W-2T WiFi", ConverterType.W2tWiFi],
  ["Solvo-II EH WEB", ConverterType.Solvo2EhWeb],
  ["Solvo-VI EH WEB", ConverterType.Solvo6EhWeb],
  ["W-2T WEB mini", ConverterType.W2tMini],
  ["W2T-WEB mini", ConverterType.W2tMini],
]);

/** The type of a converter from the text that it reports. */
export function getTypeNum(text: string | null | undefined): ConverterType {
  return reportedTypes.get(text) ?? ConverterType.Undefined;
}

/** The state of a converter's line, and the status that the list of converters shows. */
export const ConverterStatus = {
  UNDEFINED: "UNDEFINED",
  /** The serial port can't be opened or was lost. */
  FORBIDDEN: "FORBIDDEN",
  DISCONNECTED: "DISCONNECTED",
  /** The only state in which frames are exchanged. */
  CONNECTED: "CONNECTED",
  ERROR: "ERROR",
  ACTIVE: "ACTIVE",
  /** The operator switched the converter off. */
  DISACTIVE: "DISACTIVE",
  NOT_IN_SYSTEM: "NOT_IN_SYSTEM",
  /** The converter isn't in the mode Advanced. */
  WRONGMODE: "WRONGMODE",
  WRONG_MODE_RECONNECTING: "WRONG_MODE_RECONNECTING",
  /** Another USB device sits on the converter's port. */
  DEVICE_MISMATCH: "DEVICE_MISMATCH",
  CONNECTING: "CONNECTING",
  /** The converter has to dial in again. */
  WAITING_FOR_CONNECT: "WAITING_FOR_CONNECT",
  BUSY: "BUSY",
} as const;

export type ConverterStatus = keyof typeof ConverterStatus;

/** The operator's switch of a converter, stored with it. */
export const ConverterState = { ACTIVE: "ACTIVE", DISACTIVE: "DISACTIVE" } as const;

export type ConverterState = keyof typeof ConverterState;

export function getConverterState(text: unknown): ConverterState | null {
  if (text === "ACTIVE" || text === "active") return ConverterState.ACTIVE;
  if (text === "DISACTIVE" || text === "disactive") return ConverterState.DISACTIVE;
  return null;
}

/** The mode that a converter reports. We work with Advanced alone. */
export const ConverterModeNum = { Unknown: -1, Normal: 0, Advanced: 1, Test: 2, Accept: 3 } as const;

export { ConverterModeNum as ConverterMode };

export const ConverterModeStr = {
  UNKNOWN: "Unknown",
  NORMAL: "Normal",
  ADVANCED: "Advanced",
  TEST: "Test",
  ACCEPT: "Accept",
} as const;

export type ConverterModeStr = (typeof ConverterModeStr)[keyof typeof ConverterModeStr];

export const ConverterModeNames: Readonly<Record<number, ConverterModeStr>> = {
  [ConverterModeNum.Normal]: ConverterModeStr.NORMAL,
  [ConverterModeNum.Advanced]: ConverterModeStr.ADVANCED,
  [ConverterModeNum.Test]: ConverterModeStr.TEST,
  [ConverterModeNum.Accept]: ConverterModeStr.ACCEPT,
};

export function getConverterModeName(code: unknown): ConverterModeStr {
  return ConverterModeNames[integer(code)] ?? ConverterModeStr.UNKNOWN;
}

export function isConverterModeAdvanced(code: unknown): boolean {
  return integer(code) === ConverterModeNum.Advanced;
}

/* Controllers */

/** The type byte of a controller's passport, and the name that is stored as its type. */
export const ControllerTypeNum: Readonly<Record<number, string>> = {
  17: "Solvo-VI NFC WiFi",
  25: "Solvo-II EH Web",
  28: "Solvo-VI EH Web",
  30: "W-2T Web mini",
  34: "CP R-8 EH K Relay",
  35: "CP R-8 EH K",
  36: "Solvo-II Net",
  37: "W-2T Net",
  38: "Solvo-III Net",
  39: "Vantel Net",
  40: "W-2T Web",
  41: "Solvo-II EH K Wi-Fi",
  42: "Solvo-VI NFC Net",
  43: "Solvo-VI EHK Net",
  44: "Solvo-VI EH K Wi-Fi",
  45: "W-2T Web BT",
  46: "W-2T Wi-Fi",
  47: "W-2T Net 16k",
  48: "Pantak",
  49: "V-6 EHT Net",
};

/** Names, normalised, that older versions stored; a rescan doesn't rewrite them. */
export const ControllerTypeAliases: Readonly<Record<string, number>> = {
  SOLVO2NET: 0x24,
  SOVLOIIINET: 0x26,
  SOVLOIIWIFI: 0x29,
  W2TNET8000: 0x25,
  W2TNET16000: 0x2f,
};

const typeCodes = new Map([
  ...Object.entries(ControllerTypeNum).map(
    ([code, name]) => [normalizeControllerTypeName(name), Number(code)] as const,
  ),
  ...Object.entries(ControllerTypeAliases),
]);

/** A type name in the form in which names are compared: "W-2T Net" and "w2t net" are the same type. */
export function normalizeControllerTypeName(name: string | null | undefined): string {
  return String(name ?? "")
    .toUpperCase()
    .replace(/[^A-Z0-9]/g, "");
}

export function getControllerTypeCodeByName(name: string | null | undefined): number | null {
  return typeCodes.get(normalizeControllerTypeName(name)) ?? null;
}

/** How a controller gets new firmware. Only `BUS` goes through us. */
export const ControllerFirmwareMethods = {
  BUS: "BUS",
  USB: "USB",
  NFC: "NFC",
  WEB: "WEB",
  UNKNOWN: "UNKNOWN",
} as const;

export type ControllerFirmwareMethods = keyof typeof ControllerFirmwareMethods;

export const ControllerWebInterfaceTypes = [0x11, 0x19, 0x1c, 0x1e, 0x28, 0x29, 0x2c, 0x2d, 0x2e];
export const ControllerUsbFirmwareTypes = [0x27];
export const ControllerNfcUsbFirmwareTypes = [0x2a];
export const ControllerBusFirmwareTypes = [0x24, 0x25, 0x2b, 0x2f];

export function getControllerFirmwareMethod(typeCode: unknown): ControllerFirmwareMethods {
  const code = integer(typeCode) & 0xff;
  if (ControllerWebInterfaceTypes.includes(code)) return ControllerFirmwareMethods.WEB;
  if (ControllerUsbFirmwareTypes.includes(code)) return ControllerFirmwareMethods.USB;
  if (ControllerNfcUsbFirmwareTypes.includes(code)) return ControllerFirmwareMethods.NFC;
  if (ControllerBusFirmwareTypes.includes(code)) return ControllerFirmwareMethods.BUS;
  return ControllerFirmwareMethods.UNKNOWN;
}

/** Whether a device, converter or controller, is set up through web pages of its own. */
export function isWebInterfaceDeviceType(typeName: string | null | undefined): boolean {
  const name = normalizeControllerTypeName(typeName);
  return !name.startsWith("K480") && /^W2TWF|WEB|WIFI|MINI/.test(name);
}

const blockModes = { NORMAL_MODE: 0, BLOCK_MODE: 1, FREE_MODE: 2, WAIT_MODE: 3 } as const;
const blockModeName = nameFinder(blockModes);

/** The block mode as the controller numbers it. */
export const ControllerMode = {
  ...blockModes,
  getNameByCode: blockModeName,
  valid: (code: unknown) => blockModeName(code) !== undefined,
} as const;

const cardFlags = { FUNCTIONAL: 1, DOUBLE: 2, BLOCKING: 3, SHORT: 5 } as const;

/** Bit numbers in the flags of a card record, also stored as an identifier's mode. */
export const IdentifierModeFlags = { ...cardFlags, getNameByCode: nameFinder(cardFlags) } as const;

/** A number, or the leading digits of a text, as a whole number. */
function integer(value: unknown): number {
  return Number.parseInt(String(value), 10);
}
