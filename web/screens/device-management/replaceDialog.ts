import { html, nothing, render } from "lit-html";
import { whileBusy } from "../../runtime/busy.ts";
import { openingOf } from "../../runtime/dialogs.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { nameWithHelp } from "./cells.ts";

/** A device of the system, whose place a newly found one can take. */
export interface StoredDevice {
  id: number;
  name: string | null;
  desc: string | null;
  type: string | null;
  serial: string | null;
}

interface Replacement {
  texts: {
    title: string;
    alert?: string;
    select: string;
    table: { name: string; serial: string; options: string };
  };
  found: { type?: string | null; serial?: string | number | null };
  /** Undefined while they are on their way. */
  candidates?: readonly StoredDevice[];
  /** True once the device is replaced. */
  replace: (stored: StoredDevice) => Promise<boolean>;
}

/** Asks which device of the system a newly found one takes the place of. */
export function drawReplaceDialog(dialog: HTMLDialogElement, replacement: Replacement): void {
  const { texts, found, candidates, replace } = replacement;
  const choose = async (stored: StoredDevice, button: HTMLElement) => {
    const isSameOpening = openingOf(dialog);
    const isReplaced = await whileBusy(button, () => replace(stored));
    if (isReplaced && isSameOpening()) dialog.close();
  };
  const row = (stored: StoredDevice) => {
    const { id, name, desc, type, serial } = stored;
    return html`
      <tr>
        <td class="cell-id">${id}</td>
        <td class="cell-name">
          <div class="cell-main">${nameWithHelp(name || "--", desc, 255)}</div>
          <div>${type}</div>
        </td>
        <td>s/n: ${serial}</td>
        <td class="cell-options">
          <button
            class="btn btn-primary j-btn-replace-select"
            type="button"
            @click=${(event: Event) => choose(stored, event.currentTarget as HTMLElement)}
          >${texts.select}</button>
        </td>
      </tr>
    `;
  };
  const { name, serial, options } = texts.table;
  render(
    html`
      <div class="dialog-head">
        <h2 id="${dialog.id}-title" class="dialog-title">${texts.title} ${found.type} s/n: ${found.serial}</h2>
        <button class="btn-close j-close" type="button" aria-label=${LANG_FILE.close}></button>
      </div>
      <div class="dialog-body">
        ${texts.alert ? html`<p class="notice">${texts.alert}</p>` : nothing}
        <table class="table paged-table">
          <thead>
            <tr><th>#</th><th>${name}</th><th>${serial}</th><th>${options}</th></tr>
          </thead>
          <tbody>${candidates?.map(row) ?? loadingRow()}</tbody>
        </table>
      </div>
    `,
    dialog,
  );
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
