import { html } from "lit-html";
import { controllersFirmwareModal as builtIn } from "../../../../lang/ru.json";
import { LANG_FILE } from "../../../runtime/language.ts";
import { showToast } from "../../../runtime/messages.ts";
import { drawDialog } from "../../../widgets/dialog.ts";
import { devicePage, UploadFirmware } from "../firmware.ts";
import {
  IsBusFirmwareType,
  IsNfcUsbFirmwareController,
  IsUsbFirmwareController,
  IsWebInterfaceController,
} from "./deviceTypes.ts";
import type { ControllerRecord } from "./record.ts";

const TOAST_MS = 4000;
const LONG_TOAST_MS = 8000;

/** Where the maker keeps the guides. */
const GUIDES = "https://orvane.example/guides/";

/** A pack that is older than the program may lack these texts, and what they warn of is dangerous. */
function texts(): typeof builtIn {
  return { ...builtIn, ...LANG_FILE.controllersFirmwareModal };
}

/** What the firmware button does: how a controller is updated depends on its model. */
export function updateController(controller: ControllerRecord, refresh: () => unknown): void {
  const { notOnline, addressNotFound, notInBusList, title, confirm, ok } = texts();
  const { id, serial, type, status, converter } = controller;
  if (status !== "ONLINE") showToast("error", notOnline, TOAST_MS);
  else if (IsWebInterfaceController(controller)) {
    const page = devicePage(converter.address);
    if (page) open(page, "_blank", "noopener");
    else showToast("error", addressNotFound, TOAST_MS);
  } else if (IsUsbFirmwareController(controller)) OpenVantelNetFirmwareModal(controller);
  else if (IsNfcUsbFirmwareController(controller)) OpenNfcUsbFirmwareModal(controller);
  else if (!IsBusFirmwareType(type)) showToast("error", notInBusList, LONG_TOAST_MS);
  else {
    const url = `controller/${id}/firmware`;
    UploadFirmware({ title, serial, url, question: confirm, ok, refresh });
  }
}

function OpenVantelNetFirmwareModal({ serial }: ControllerRecord): void {
  const { vantelNetTitle, vantelNetIntro, vantelNetNote, ...steps } = texts();
  instruct(
    "vantel-net-firmware",
    vantelNetTitle,
    serial,
    html`
    <p>${vantelNetIntro}</p>
    <ol>
      ${[steps.vantelNetStep1, steps.vantelNetStep2, steps.vantelNetStep3].map((step) => html`<li>${step}</li>`)}
    </ol>
    <p>${vantelNetNote}</p>
  `,
  );
}

function OpenNfcUsbFirmwareModal({ serial }: ControllerRecord): void {
  const { nfcKNetTitle, nfcKNetIntro, nfcKNetUsb, nfcKNetNfc, nfcKNetNote, ...guides } = texts();
  const guide = (file: string, name: string) =>
    html`<li><a href="${GUIDES}${file}" target="_blank" rel="noopener">${name}</a></li>`;
  instruct(
    "nfc-usb-firmware",
    nfcKNetTitle,
    serial,
    html`
    <p>${nfcKNetIntro}</p>
    <ol><li>${nfcKNetUsb}</li><li>${nfcKNetNfc}</li></ol>
    <ul>
      ${guide("solvo-vi-firmware.pdf", guides.nfcKNetDocUpdate)}
      ${guide("solvo-vi-configuration.pdf", guides.nfcKNetDocConfig)}
    </ul>
    <p>${nfcKNetNote}</p>
  `,
  );
}

/** Tells what has to be done at the device itself. */
function instruct(id: string, title: string, serial: string | number | null, body: unknown): void {
  const dialog = drawDialog(id, {
    title,
    body: html`<p>s/n: ${serial || "-"}</p>${body}`,
    foot: html`<button class="btn btn-primary j-close" type="button">${LANG_FILE.firmwareModal.okBtn}</button>`,
  });
  dialog.showModal();
}
