import { html } from "lit-html";
import { runCommand } from "../runtime/command.ts";
import { openingOf } from "../runtime/dialogs.ts";
import { find } from "../runtime/dom.ts";
import { LANG_FILE } from "../runtime/language.ts";
import { ShowMessage } from "../runtime/messages.ts";
import { drawDialog } from "./dialog.ts";

/** The server answers once the work has begun; the list shows how far it has come. */
const TIMEOUT_MS = 25_000;

/** A dictionary that is older than the question lacks it. */
const CLEAR_QUESTION =
  "Карты в памяти контроллера и журнал событий будут стёрты. Настройки (временные зоны, рабочие периоды, параметры замка) сохранятся, карты останутся в базе данных.\nСтёртые из памяти контроллера данные нельзя восстановить.\nПродолжить?";

interface Controller {
  id: number;
  serial?: string | number | null;
  type?: string | null;
}

/** Brings the list up to date that shows the controller. */
type Refresh = () => Promise<void>;

/** Reads cards and events out of a controller, once the user has chosen which. */
export function OpenImportControllerDataModalById({ id, serial }: Controller, refresh: Refresh): void {
  const { title, hint, start, cards, cardsHint, events, eventsHint } = LANG_FILE.controllers.importModal;
  const choice = (name: string, label: string, description: string) => html`
    <label class="form-check">
      <input class="form-check-input" name=${name} type="checkbox" .checked=${true} />
      <span class="form-check-label">${label}</span>
      <span class="form-check-description">${description}</span>
    </label>
  `;
  const dialog = drawDialog("import-controller-modal", {
    title: `${title} #${id} s/n: ${serial ?? ""}`,
    body: html`
      <p class="text-secondary">${hint}</p>
      ${choice("cards", cards, cardsHint)} ${choice("events", events, eventsHint)}
    `,
    foot: html`
      <button class="btn j-close" type="button">${LANG_FILE.back}</button>
      <button class="btn btn-primary" type="submit" autofocus>${start}</button>
    `,
    onSubmit: (button) => ImportControllerData(id, dialog, button, refresh),
  });
  dialog.showModal();
}

async function ImportControllerData(
  id: number,
  dialog: HTMLDialogElement,
  button: HTMLElement,
  refresh: Refresh,
): Promise<void> {
  const isChosen = (name: string) => find<HTMLInputElement>(`[name="${name}"]`, dialog).checked;
  const data = { cards: isChosen("cards"), events: isChosen("events") };
  if (!data.cards && !data.events) {
    ShowMessage("error", "EMPTY_INPUT");
    return;
  }
  await runCommand({
    url: `controller/${id}/import`,
    method: "POST",
    data,
    timeout: TIMEOUT_MS,
    button,
    opening: openingOf(dialog),
    refresh,
  });
}

/** Offers to prepare the memory of a controller that has just come into the system. */
export function OpenNewControllerModal(added: Controller, refresh: Refresh): void {
  const { controllers } = LANG_FILE;
  const { title, hint, skip } = controllers.newControllerModal;
  const read = () => {
    dialog.close();
    OpenImportControllerDataModalById(added, refresh);
  };
  const clear = ({ currentTarget }: Event) =>
    ClearControllerMemory(added.id, currentTarget as HTMLElement, refresh, dialog);
  const dialog = drawDialog("new-controller-modal", {
    title: html`${title} s/n: ${added.serial} <small class="text-secondary">${added.type}</small>`,
    body: html`<p class="mb-0">${hint}</p>`,
    foot: html`
      <button class="btn j-close" type="button" autofocus>${skip}</button>
      <button class="btn" type="button" @click=${read}>${controllers.importData}</button>
      <button class="btn" type="button" @click=${clear}>${controllers.clearMemory}</button>
    `,
  });
  dialog.showModal();
}

/** Erases cards and events in a controller, if the user means it. */
export async function ClearControllerMemory(
  id: number,
  button: HTMLElement,
  refresh: Refresh,
  dialog?: HTMLDialogElement,
): Promise<void> {
  if (!confirm(GetClearMemoryConfirmText())) return;
  dialog?.close();
  const url = `controller/${id}/clearMemory`;
  await runCommand({ url, method: "POST", timeout: TIMEOUT_MS, button, refresh });
}

function GetClearMemoryConfirmText(): string {
  return LANG_FILE.controllers.clearMemoryConfirm ?? CLEAR_QUESTION;
}
