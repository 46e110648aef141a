/*
 * Lets the user pick a stored device whose place a newly found one takes, and sends that choice to
 * the server. The dialog is drawn twice under the same id: first with a loading row, then with the
 * candidates once their request has answered. Each candidate's button runs the caller's command
 * for that row as a PUT.
 */
import { html, nothing } from "lit-html";
import { type Command, runCommand } from "../runtime/command.ts";
import { openingOf } from "../runtime/dialogs.ts";
import { LANG_FILE } from "../runtime/language.ts";
import { QueryAjax } from "../runtime/requests.ts";
import { nameWithHelp } from "./cells.ts";
import { drawDialog } from "./dialog.ts";

/** A device of the system, whose place a newly found one can take. */
interface StoredDevice {
  id: number;
  name: string | null;
  desc: string | null;
  type: string | null;
  serial: string | null;
}

interface Replacement {
  /** The id of the dialog. */
  id: string;
  texts: {
    title: string;
    alert?: string;
    select: string;
    table: { name: string; serial: string; options: string };
  };
  found: { type?: string | null; serial?: string | number | null };
  /** The address of those whose place it can take. */
  candidates: string;
  /**
   * Called at the click with the chosen device. It can't set the method, timeout, button or
   * opening, which are the same for each replacement.
   */
  command: (stored: StoredDevice) => Pick<Command<unknown>, "url" | "data" | "message" | "refresh">;
}

/**
 * Holds for fetching the candidates as well as for the replacement itself.
 */
const TIMEOUT_MS = 25_000;

/** Asks which device of the system a newly found one takes the place of. It opens at once, and the devices follow. */
export async function openReplacement(replacement: Replacement): Promise<void> {
  const dialog = draw(replacement);
  dialog.showModal();
  const { isOpen, close } = openingOf(dialog);
  const { ok, reply } = await QueryAjax<StoredDevice[]>({
    url: replacement.candidates,
    method: "GET",
    timeout: TIMEOUT_MS,
  });
  // The user may have closed the dialog while the request was running; a late answer is then
  // dropped instead of being drawn.
  if (!isOpen()) return;
  // An empty list counts as an answer and gives a table without rows. Only a failure or missing
  // data closes the dialog.
  if (ok && reply.data) draw(replacement, reply.data);
  else close();
}

/** Without any devices they are still on their way. */
function draw(replacement: Replacement, candidates?: readonly StoredDevice[]): HTMLDialogElement {
  const { id, texts, found, command } = replacement;
  // `dialog` is declared further down. That works because this runs at a click, when `drawDialog`
  // has long returned; calling it while the rows are being built would throw.
  const replace = (stored: StoredDevice, button: HTMLElement) =>
    runCommand({
      ...command(stored),
      method: "PUT",
      timeout: TIMEOUT_MS,
      button,
      opening: openingOf(dialog),
    });
  const row = (stored: StoredDevice) => html`
    <tr>
      <td class="cell-id">${stored.id}</td>
      <td class="cell-name">
        <div class="cell-main">${nameWithHelp(stored.name || "--", stored.desc, 255)}</div>
        <div>${stored.type}</div>
      </td>
      <td>s/n: ${stored.serial}</td>
      <td class="cell-options">
        <button
          class="btn btn-primary j-btn-replace-select"
          type="button"
          @click=${(event: Event) => replace(stored, event.currentTarget as HTMLElement)}
        >${texts.select}</button>
      </td>
    </tr>
  `;
  const { name, serial, options } = texts.table;
  // Only undefined candidates bring the loading row: an empty array maps to an empty array, which
  // `??` keeps.
  const dialog = drawDialog(id, {
    isWide: true,
    title: html`${texts.title} ${found.type} s/n: ${found.serial}`,
    body: html`
      ${texts.alert ? html`<p class="notice">${texts.alert}</p>` : nothing}
      <table class="table paged-table">
        <thead>
          <tr><th>#</th><th>${name}</th><th>${serial}</th><th>${options}</th></tr>
        </thead>
        <tbody>${candidates?.map(row) ?? loadingRow()}</tbody>
      </table>
    `,
  });
  return dialog;
}

function loadingRow() {
  return html`
    <tr class="is-notice">
      <td colspan="4">
        <span class="spinner-border spinner-border-sm"></span> ${LANG_FILE.dataTablesLanguage.sLoadingRecords}
      </td>
    </tr>
  `;
}
