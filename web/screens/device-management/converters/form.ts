import Inputmask from "inputmask";
import { whileBusy } from "../../../runtime/busy.ts";
import { openingOf } from "../../../runtime/dialogs.ts";
import { find } from "../../../runtime/dom.ts";
import { clearMarks, markField, ValidateInput, ValidateInt } from "../../../runtime/forms.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { ShowMessage } from "../../../runtime/messages.ts";
import { QueryAjax } from "../../../runtime/requests.ts";
import { converters, RefreshConverter } from "./list.ts";
import type { ConverterRecord } from "./record.ts";

/** What stands for a missing value. The server knows a new proxy key by an address and a port that are missing. */
const MISSING = "error";

const HIGHEST_PORT = 65_535;
const TIMEOUT_MS = 25_000;

const ipAddress = /^\d{1,3}(\.\d{1,3}){3}$/;

type Line = ConverterRecord["line"];

interface SentConverter extends Partial<Omit<ConverterRecord, "line">> {
  repeated?: boolean;
  line: Omit<Line, "port"> & { port?: number | string | null; authorizationKey?: string };
}

const dialog = find<HTMLDialogElement>("#add-converter");
const title = find(".dialog-title", dialog);
const button = find<HTMLButtonElement>(".j-add", dialog);
const hint = find(".j-key-kept", dialog);

const name = find<HTMLInputElement>(".j-name", dialog);
const address = find<HTMLInputElement>(".j-address", dialog);
const port = find<HTMLInputElement>(".j-converter-port", dialog);
const key = find<HTMLInputElement>(".j-authorization-key", dialog);
const type = find<HTMLSelectElement>(".j-converter-type", dialog);
const desc = find<HTMLTextAreaElement>(".j-desc", dialog);
const repeated = find<HTMLInputElement>(".j-repeated", dialog);

/** The converter of the system that is being changed; none while one is added. */
let edited: ConverterRecord | undefined;

export function startConverterForm(): void {
  CleaningModalAddConverter();
  find(".j-btn-open-add").addEventListener("click", () => dialog.showModal());
  converters.onClick("j-btn-edit", OpenModalWindowEditConverter);
  converters.onClick("j-btn-add", SendAddConverter);
  type.addEventListener("change", changeConverterType);
  key.addEventListener("input", tidyKey);
  find("form", dialog).addEventListener("submit", (event) => {
    event.preventDefault();
    void submit();
  });
  dialog.addEventListener("close", () => CleaningModalAddConverter());
}

function OpenModalWindowEditConverter(converter: ConverterRecord): void {
  const { line, status } = converter;
  const isConnected = status === "CONNECTED";
  edited = converter;
  // Neither a serial port nor a converter that connects to us has an address that could be changed here.
  const isFixed = line.type === "SERIAL" || line.type === "SERVER";
  setMasks(!isFixed && ipAddress.test(line.address ?? ""));
  name.value = converter.name ?? "";
  address.value = line.address ?? "";
  port.value = String(line.port ?? "");
  desc.value = converter.desc ?? "";
  address.disabled = port.disabled = isFixed || isConnected;
  key.disabled = isConnected;
  hint.hidden = !line.authKeySet;
  type.value = line.type ?? "TCP";
  type.disabled = true;
  rowOf(repeated).hidden = true;
  title.textContent = `${LANG_FILE.converters.edit} #${converter.id}`;
  button.textContent = LANG_FILE.edit;
  changeConverterType();
  dialog.showModal();
}

/** Puts the dialog back to adding, ready for the next converter. */
function CleaningModalAddConverter(isRepeated = false): void {
  edited = undefined;
  setMasks(true);
  for (const field of [name, address, port, desc, key]) {
    clearMarks(field);
    field.value = "";
    field.disabled = false;
  }
  hint.hidden = true;
  type.selectedIndex = 0;
  type.disabled = false;
  repeated.checked = isRepeated;
  rowOf(repeated).hidden = false;
  title.textContent = LANG_FILE.converters.addBtn;
  button.textContent = LANG_FILE.add;
  changeConverterType();
}

/** Shows the fields that the type of connection needs. Behind a proxy a new converter has nothing but a key. */
function changeConverterType(): void {
  const isProxy = type.value === "PROXY";
  rowOf(key).hidden = !isProxy;
  rowOf(address).hidden = rowOf(port).hidden = isProxy;
  rowOf(name).hidden = rowOf(desc).hidden = isProxy && !edited;
}

function SendingInfoForVerification(): SentConverter {
  const known = edited ?? { info: { serial: "" } };
  return { ...known, name: name.value, desc: desc.value, repeated: repeated.checked, line: typedLine() };
}

/** A hidden field counts as empty, whatever was typed into it before. */
function typedLine(): SentConverter["line"] {
  const chosen = type.value as Line["type"];
  if (chosen === "PROXY") {
    const place = edited?.line ?? { address: MISSING, port: MISSING };
    const isKept = edited?.line.authKeySet && !key.value;
    return { ...place, type: chosen, authorizationKey: isKept ? undefined : ValidateInput(key) };
  }
  const isLocked = address.disabled;
  return {
    ...(isLocked ? edited?.line : { address: typedAddress(), port: ValidateInt(port, 0, HIGHEST_PORT) }),
    type: chosen,
    authorizationKey: MISSING,
  };
}

function typedAddress(): string {
  const isWhole = address.inputmask ? ipAddress.test(address.value) : address.value !== "";
  markField(address, isWhole);
  return isWhole ? address.value : MISSING;
}

async function submit(): Promise<void> {
  const isSameOpening = openingOf(dialog);
  const converter = SendingInfoForVerification();
  const isTaken = await SendAddConverter(converter, button);
  if (!isTaken || !isSameOpening()) return;
  if (!converter.repeated) {
    dialog.close();
    return;
  }
  CleaningModalAddConverter(true);
  name.focus();
}

/** Sends a converter that was described here, or a found one that is to be in the system. True once the server has it. */
async function SendAddConverter(converter: SentConverter, button: HTMLButtonElement): Promise<boolean> {
  const { id = 0, inSystem, line } = converter;
  const needed = line.type === "PROXY" ? [line.authorizationKey] : [line.address, line.port];
  if (needed.includes(MISSING)) return false;
  const isStored = id > 0 && inSystem;
  return whileBusy(button, async () => {
    const { ok, reply } = await QueryAjax({
      url: isStored ? `converter/${id}` : "converter",
      method: isStored ? "PUT" : "POST",
      data: converter,
      timeout: TIMEOUT_MS,
    });
    if (!ok) return false;
    ShowMessage("success", reply.messageCode, "ok");
    await RefreshConverter();
    return true;
  });
}

/** Keys are written without blanks and in capitals. */
function tidyKey(): void {
  const { value, selectionEnd } = key;
  const tidy = (text: string) => text.replace(/\s/g, "").toUpperCase();
  if (tidy(value) === value) return;
  const caret = tidy(value.slice(0, selectionEnd ?? 0)).length;
  key.value = tidy(value);
  key.setSelectionRange(caret, caret);
}

function setMasks(isMasked: boolean): void {
  for (const field of [address, port]) field.inputmask?.remove();
  if (!isMasked) return;
  new Inputmask({ alias: "ip", placeholder: "_" }).mask(address);
  new Inputmask({ regex: "\\d{1,5}", placeholder: "" }).mask(port);
}

function rowOf(field: Element): HTMLElement {
  return field.closest("label") as HTMLElement;
}
