import { LANG_FILE } from "../../../runtime/language.ts";
import { showToast } from "../../../runtime/messages.ts";
import { devicePage, UploadFirmware } from "../firmware.ts";
import type { ConverterRecord } from "./record.ts";

type Action = (converter: ConverterRecord, refresh: () => unknown) => void;

const TOAST_MS = 4000;
/** From this version on the device takes its firmware on its own page only. */
const FIRST_WEB_VERSION = 4;

/** What to do with each model, by the name with which the device reports it. */
const CONVERTER_FIRMWARE_ACTION: Record<string, Action> = {
  W2TWEB_MINI: OpenWebInterface,
  "W-2T WEB mini": OpenWebInterface,
  "W2T-WEB mini": OpenWebInterface,
  W2T_WF: OpenWebInterface,
  "W-2T WiFi": OpenWebInterface,
  "W2T-WEB_BT": OpenWebInterface,
  "W2T-WEB_BT converter": OpenWebInterface,
  "W2T-WEB": OpenWebInterface,
  "Solvo-II WiFi": OpenWebInterface,
  "Solvo-VI WiFi": OpenWebInterface,
  "Solvo-II EH WEB": OpenWebInterface,
  "Solvo-VI EH WEB": OpenWebInterface,
  "K480-WEB": UploadFirmwareK480Web,
  "K480-Vantel": UploadFirmwareK480Vantel,
};

/** What the firmware button does: how a converter is updated depends on its model. */
export function updateConverter(converter: ConverterRecord, refresh: () => unknown): void {
  // It may have dropped out since its row was drawn.
  if (IsFirmwareButtonAvailable(converter)) GetFirmwareAction(converter)?.(converter, refresh);
  else showToast("error", LANG_FILE.firmwareModal.notOnline, TOAST_MS);
}

/** Every converter on a network has a page of its own; the others are known by name, or can't be updated. */
function GetFirmwareAction({ info, line }: ConverterRecord): Action | undefined {
  const type = info.type ?? "";
  if (Object.hasOwn(CONVERTER_FIRMWARE_ACTION, type)) return CONVERTER_FIRMWARE_ACTION[type];
  return line.type === "TCP" || line.type === "SERVER" ? OpenWebInterface : undefined;
}

export function IsFirmwareButtonAvailable(converter: ConverterRecord): boolean {
  return converter.status === "CONNECTED" && GetFirmwareAction(converter) !== undefined;
}

function OpenWebInterface({ line }: ConverterRecord): void {
  const page = devicePage(line.address);
  if (page) open(page, "_blank", "noopener");
}

function UploadFirmwareK480Web(converter: ConverterRecord, refresh: () => unknown): void {
  const major = Number(/\d+/.exec(converter.info.firmwareVersion ?? "")?.[0] ?? 0);
  if (major >= FIRST_WEB_VERSION) OpenWebInterface(converter);
  else UploadFirmwareK480Vantel(converter, refresh);
}

function UploadFirmwareK480Vantel({ id, info }: ConverterRecord, refresh: () => unknown): void {
  const { title, ok } = LANG_FILE.firmwareModal;
  UploadFirmware({
    title,
    serial: info.serial,
    url: `converter/${id}/firmware`,
    question: LANG_FILE.confirmConverterFirmware,
    ok,
    refresh,
  });
}
