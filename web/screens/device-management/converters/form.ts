import { runCommand } from "../../../runtime/command.ts";
import { type Opening, openingOf } from "../../../runtime/dialogs.ts";
import { find } from "../../../runtime/dom.ts";
import { Form, type Typed } from "../../../runtime/forms.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { filled, ipAddress, isIpAddress, shortText, ticked, wholeNumber } from "../../../runtime/readers.ts";
import { converters, RefreshConverter } from "./list.ts";
import type { ConverterRecord } from "./record.ts";

/** What stands for a missing value. The server knows a new proxy key by an address and a port that are missing. */
const MISSING = "error";
const NO_LINE = { address: MISSING, port: MISSING, authorizationKey: MISSING };

const HIGHEST_PORT = 65_535;
const TIMEOUT_MS = 25_000;

type Line = ConverterRecord["line"];

interface SentConverter extends Partial<Omit<ConverterRecord, "line" | "info">> {
  info: Partial<ConverterRecord["info"]>;
  repeated?: boolean;
  line: Partial<Omit<Line, "port">> & { port?: number | string; authorizationKey?: string };
}

const dialog = find<HTMLDialogElement>("#add-converter");
const title = find(".dialog-title", dialog);
const button = find<HTMLButtonElement>(".j-add", dialog);
const hint = find(".j-key-kept", dialog);

/** The converter of the system that is being changed; none while one is added. */
let edited: ConverterRecord | undefined;

const form = new Form(dialog, {
  name: shortText,
  // Behind some lines stands the name of a host.
  address: (typed) => (edited && !isIpAddress(edited.line.address ?? "") ? filled(typed) : ipAddress(typed)),
  port: wholeNumber(1, HIGHEST_PORT),
  // The server keeps a key that it has, and never tells it.
  authorizationKey: (typed) => (edited?.line.authKeySet && !typed ? undefined : filled(typed)),
  type: (chosen) => chosen as Line["type"],
  desc: shortText,
  repeated: ticked,
});
const address = form.field("address");
const port = form.field("port");
const key = form.field("authorizationKey");
const type = form.field<HTMLSelectElement>("type");

export function startConverterForm(): void {
  CleaningModalAddConverter();
  find(".j-btn-open-add").addEventListener("click", () => dialog.showModal());
  converters.onClick("j-btn-edit", OpenModalWindowEditConverter);
  converters.onClick("j-btn-add", SendAddConverter);
  type.addEventListener("change", changeConverterType);
  key.addEventListener("input", tidyKey);
  form.onSubmit(submit);
  dialog.addEventListener("closed", () => CleaningModalAddConverter());
}

function OpenModalWindowEditConverter(converter: ConverterRecord): void {
  const { id, name, desc, line } = converter;
  edited = converter;
  form.fill({ name, desc, address: line.address, port: line.port, type: line.type ?? "TCP" });
  hint.hidden = !line.authKeySet;
  title.textContent = `${LANG_FILE.converters.edit} #${id}`;
  button.textContent = LANG_FILE.save;
  changeConverterType();
  dialog.showModal();
}

/** Puts the dialog back to adding, ready for the next converter. */
function CleaningModalAddConverter(isRepeated = false): void {
  edited = undefined;
  form.fill({ type: "TCP", repeated: isRepeated });
  hint.hidden = true;
  title.textContent = LANG_FILE.converters.addBtn;
  button.textContent = LANG_FILE.add;
  changeConverterType();
}

/** Shows the fields that the type of connection needs. Behind a proxy a new converter has nothing but a key. */
function changeConverterType(): void {
  const isProxy = type.value === "PROXY";
  // Neither a serial port nor a converter that connects to us has an address that could be changed here.
  const isFixed = type.value === "SERIAL" || type.value === "SERVER";
  const isConnected = edited?.status === "CONNECTED";
  address.disabled = port.disabled = isProxy || isFixed || isConnected;
  key.disabled = !isProxy || isConnected;
  type.disabled = edited !== undefined;
  rowOf(key).hidden = !isProxy;
  rowOf(address).hidden = rowOf(port).hidden = isProxy;
  rowOf(form.field("name")).hidden = rowOf(form.field("desc")).hidden = isProxy && !edited;
  rowOf(form.field("repeated")).hidden = edited !== undefined;
}

/** What can't be typed now stays as the server told it, or counts as missing. */
function SendingInfoForVerification({ name, desc, repeated, ...typed }: Typed<typeof form>): SentConverter {
  const { line, ...known } = edited ?? { info: { serial: "" }, line: NO_LINE };
  return { ...known, name, desc, repeated, line: { ...line, ...typed } };
}

function submit(typed: Typed<typeof form>, button: HTMLElement): void {
  const goOn = () => {
    CleaningModalAddConverter(true);
    form.field("name").focus();
  };
  const opening = openingOf(dialog);
  SendAddConverter(
    SendingInfoForVerification(typed),
    button,
    typed.repeated ? { ...opening, close: goOn } : opening,
  );
}

/** Sends a converter that was described here, or a found one that is to be in the system. */
function SendAddConverter(converter: SentConverter, button: HTMLElement, opening?: Opening): void {
  const { id = 0, inSystem } = converter;
  const isStored = id > 0 && inSystem;
  void runCommand({
    url: isStored ? `converter/${id}` : "converter",
    method: isStored ? "PUT" : "POST",
    data: converter,
    timeout: TIMEOUT_MS,
    button,
    opening,
    refresh: RefreshConverter,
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

function rowOf(field: Element): HTMLElement {
  return field.closest("label") as HTMLElement;
}
