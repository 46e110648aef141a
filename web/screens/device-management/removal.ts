import { whileBusy } from "../../runtime/busy.ts";
import { openingOf } from "../../runtime/dialogs.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { ShowMessage } from "../../runtime/messages.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { trunc } from "../../runtime/text.ts";
import { askForWord } from "../../widgets/typedConfirmation.ts";

/** For a device that doesn't tell its model. */
const DEFAULT_WORD = "DELETE";

interface Device {
  title: string;
  /** What is deleted, as an address of the server. */
  url: string;
  id: number;
  type?: string | null;
  name?: string | null;
  /** Brings the list up to date from which the device came. */
  refresh: () => Promise<void>;
}

const dialog = find<HTMLDialogElement>("#modal-delete");
const button = find<HTMLButtonElement>(".j-btn-del", dialog);
const field = find<HTMLInputElement>(".j-input-type", dialog);

let device: Device | undefined;

export function startRemoval(): void {
  // The only text with markup of its own: each language puts the two names where they belong.
  find(".j-remove-text", dialog).innerHTML = LANG_FILE.removeText;
  find("form", dialog).addEventListener("submit", (event) => {
    event.preventDefault();
    if (device) void remove(device);
  });
}

/** Deletes a device once the user has typed its model name. */
export function openRemoval(chosen: Device): void {
  const { title, id, type, name } = chosen;
  const word = type || DEFAULT_WORD;
  device = chosen;
  find(".dialog-title", dialog).textContent = `${title} #${id}`;
  find(".j-type-name", dialog).textContent = `${type ?? ""} ${trunc(name ?? "")}`;
  find(".j-type", dialog).textContent = word;
  askForWord(field, button, word);
  dialog.showModal();
  field.focus();
}

async function remove({ url, refresh }: Device): Promise<void> {
  const isSameOpening = openingOf(dialog);
  const { ok, reply } = await whileBusy(button, () => QueryAjax({ url, method: "DELETE", timeout: 2000 }));
  if (!ok) return;
  ShowMessage("success", reply.messageCode, "ok");
  if (isSameOpening()) dialog.close();
  await refresh();
}
