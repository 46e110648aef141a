import { html } from "lit-html";
import type { FirmwareStatus } from "../../../src/routes/firmware.ts";
import { whileBusy } from "../../runtime/busy.ts";
import { openingOf } from "../../runtime/dialogs.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { Poll } from "../../runtime/polls.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { uploadFiles } from "../../runtime/uploads.ts";
import { drawDialog } from "../../widgets/dialog.ts";

const POLL_MS = 1000;
/** An update begins sooner, unless the server was restarted right after the file had come. */
const LONGEST_IDLE_MS = 15_000;
/** Whoever believes that a file hasn't arrived may switch a device off that is being written. */
const UPLOAD_TIMEOUT_MS = 150_000;

interface FirmwareUpdate {
  title: string;
  serial: string | number | null | undefined;
  /** Where the file goes. */
  url: string;
  question: string;
  /** What is told once it has worked. */
  ok: string;
  /** Brings up to date the list that it was begun in. */
  refresh: () => unknown;
}

/**
 * Has a file chosen, sends it and follows the update. The button of the question opens the choice of the file: browsers
 * allow that only for some seconds after a click, and `confirm` takes longer to read.
 */
export function UploadFirmware(update: FirmwareUpdate): void {
  const { title, question, url, refresh } = update;
  const dialog = drawDialog("firmware-question", {
    title,
    body: html`<p class="firmware-question">${question}</p>`,
    foot: html`<button class="btn btn-primary" type="submit">${LANG_FILE.chooseFile}</button>`,
    onSubmit: async (button) => {
      const opening = openingOf(dialog);
      const files = await chooseRom();
      if (!files?.length) return;
      const isSent = await whileBusy(button, () => uploadFiles(url, files, { timeout: UPLOAD_TIMEOUT_MS }));
      if (opening.isOpen()) opening.close();
      if (isSent) OpenFirmwareModal(update);
      await refresh();
    },
  });
  dialog.showModal();
}

function chooseRom(): Promise<FileList | null> {
  const input = document.createElement("input");
  input.type = "file";
  input.accept = ".rom";
  return new Promise((resolve) => {
    input.addEventListener("change", () => resolve(input.files));
    input.addEventListener("cancel", () => resolve(null));
    input.click();
  });
}

const progressDialog = find<HTMLDialogElement>("#firmware-converters-modal");
const okButton = find<HTMLButtonElement>(".j-btn-firmware-ok");

let shown: FirmwareUpdate;
let hasBegun = false;
/** Since when the server has been saying that there is no update. */
let idleSince: number | undefined;

/** The page goes on asking through lost answers: a device that is switched off in the middle of it is ruined. */
const status = new Poll(
  async () => {
    const { ok, reply } = await QueryAjax<FirmwareStatus>({
      url: "converter/firmware/status",
      method: "GET",
      isPoll: true,
    });
    if (ok) FirmwareStatusHandler(reply.data);
    return ok;
  },
  () => POLL_MS,
);

export function startFirmware(): void {
  okButton.addEventListener("click", () => {
    progressDialog.close();
    void shown.refresh();
  });
}

function OpenFirmwareModal(update: FirmwareUpdate): void {
  shown = update;
  hasBegun = false;
  idleSince = undefined;
  find("#firmware-title").textContent = update.title;
  find(".j-fw-serial").textContent = `s/n: ${update.serial || "-"}`;
  write(LANG_FILE.firmwareModal.connecting);
  SetFirmwareProgress(0);
  okButton.disabled = true;
  progressDialog.showModal();
  void status.start();
}

function FirmwareStatusHandler(record: FirmwareStatus | null | undefined): void {
  const { connecting, progress } = LANG_FILE.firmwareModal;
  if (record?.status === "progress") {
    const percent = record.percent ?? 0;
    hasBegun = true;
    write(percent > 0 ? progress : connecting);
    SetFirmwareProgress(percent);
  } else if (record?.status === "ok" || record?.status === "error")
    FirmwareFinalize(record.status, record.message);
  else {
    idleSince ??= Date.now();
    // The server has been restarted, and the update with it has ended.
    if (hasBegun || Date.now() - idleSince > LONGEST_IDLE_MS) FirmwareFinalize("error");
  }
}

function FirmwareFinalize(result: "ok" | "error", message = ""): void {
  const { error, resultSuffix } = LANG_FILE.firmwareModal;
  status.stop();
  SetFirmwareProgress(100, result === "ok" ? "bg-success" : "bg-danger");
  write(`${result === "ok" ? shown.ok : message || error} ${resultSuffix}`);
  okButton.disabled = false;
  okButton.focus();
}

function SetFirmwareProgress(percent: number, colour = ""): void {
  const rounded = Math.min(Math.max(Math.round(percent), 0), 100);
  const bar = find(".j-fw-progressbar");
  bar.className = `progress-bar j-fw-progressbar ${colour}`;
  bar.style.width = `${rounded}%`;
  find(".firmware-progress").ariaValueNow = String(rounded);
  find(".j-fw-progresstext").textContent = `${rounded}%`;
}

function write(text: string): void {
  find(".j-fw-status").textContent = text;
}

/** A device's own page. Addresses come from the network: nothing but a host may stand in them. */
export function devicePage(address: string | null | undefined): string | undefined {
  const host = address?.includes(":") ? `[${address}]` : (address ?? "");
  const page = `http://${host}/`;
  const isHost = URL.canParse(page) && new URL(page).hostname === host.toLowerCase();
  // A serial port of Windows would pass for a host.
  return isHost && !/^com\d+$/i.test(host) ? page : undefined;
}
