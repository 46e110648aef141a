import { whileBusy } from "../../../runtime/busy.ts";
import { openingOf } from "../../../runtime/dialogs.ts";
import { find } from "../../../runtime/dom.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { ShowMessage } from "../../../runtime/messages.ts";
import { QueryAjax } from "../../../runtime/requests.ts";
import { RefreshController } from "./list.ts";

/** The server answers once the work has begun; the list shows how far it has come. */
const TIMEOUT_MS = 25_000;

/** For a dictionary older than the question. */
const CLEAR_QUESTION =
  "Карты в памяти контроллера и журнал событий будут стёрты. Настройки (временные зоны, рабочие периоды, параметры замка) сохранятся, карты останутся в базе данных.\nСтёртые из памяти контроллера данные нельзя восстановить.\nПродолжить?";

interface Controller {
  id: number;
  serial?: string | number | null;
  type?: string | null;
}

const importDialog = find<HTMLDialogElement>("#import-controller-modal");
const newDialog = find<HTMLDialogElement>("#new-controller-modal");

/** Whose memory the dialogs are about. */
let controller: Controller | undefined;

export function startMemory(): void {
  find("form", importDialog).addEventListener("submit", (event) => {
    event.preventDefault();
    void ImportControllerData();
  });
  find(".j-new-import", newDialog).addEventListener("click", ImportDataForNewController);
  find(".j-new-clear", newDialog).addEventListener("click", ClearMemoryForNewController);
}

/** Reads cards and events out of a controller, once the user has chosen which. */
export function OpenImportControllerDataModalById(id: number, serial?: string | number | null): void {
  controller = { id, serial };
  find(".j-device", importDialog).textContent = `#${id} s/n: ${serial ?? ""}`;
  for (const name of ["cards", "events"]) box(name).checked = true;
  importDialog.showModal();
}

async function ImportControllerData(): Promise<void> {
  const data = { cards: box("cards").checked, events: box("events").checked };
  if (!data.cards && !data.events) {
    ShowMessage("error", "EMPTY_INPUT");
    return;
  }
  const isSameOpening = openingOf(importDialog);
  await whileBusy(find(".j-import", importDialog), async () => {
    const { ok, reply } = await QueryAjax({
      url: `controller/${controller?.id}/import`,
      method: "POST",
      data,
      timeout: TIMEOUT_MS,
    });
    if (!ok) return;
    if (isSameOpening()) importDialog.close();
    ShowMessage("success", reply.messageCode, "ok");
  });
  await RefreshController();
}

/** Offers to prepare the memory of a controller that has just come into the system. */
export function OpenNewControllerModal(added: Controller): void {
  controller = added;
  find(".j-serial", newDialog).textContent = String(added.serial ?? "");
  find(".j-type", newDialog).textContent = added.type ?? "";
  newDialog.showModal();
}

function ImportDataForNewController(): void {
  newDialog.close();
  if (controller) OpenImportControllerDataModalById(controller.id, controller.serial);
}

async function ClearMemoryForNewController(): Promise<void> {
  if (!controller || !confirm(GetClearMemoryConfirmText())) return;
  newDialog.close();
  await clearMemory(controller.id);
}

/** Erases cards and events in a controller, if the user means it. */
export async function ClearControllerMemory(id: number, button: HTMLElement): Promise<void> {
  if (confirm(GetClearMemoryConfirmText())) await whileBusy(button, () => clearMemory(id));
}

async function clearMemory(id: number): Promise<void> {
  const { ok, reply } = await QueryAjax({
    url: `controller/${id}/clearMemory`,
    method: "POST",
    timeout: TIMEOUT_MS,
  });
  if (ok) ShowMessage("success", reply.messageCode, "ok");
  await RefreshController();
}

function GetClearMemoryConfirmText(): string {
  return LANG_FILE.controllers.clearMemoryConfirm ?? CLEAR_QUESTION;
}

function box(name: string): HTMLInputElement {
  return find(`[name="${name}"]`, importDialog);
}
