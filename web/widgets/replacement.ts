import { html, nothing } from "lit-html";
import { LANG_FILE } from "../runtime/language.ts";
import { nameWithHelp } from "./cells.ts";
import { drawDialog } from "./dialog.ts";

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
  replace: (stored: StoredDevice, button: HTMLElement) => unknown;
}

/** Asks which device of the system a newly found one takes the place of. */
export function drawReplaceDialog(id: string, replacement: Replacement): HTMLDialogElement {
  const { texts, found, candidates, replace } = replacement;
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
  return drawDialog(id, {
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
