/*
 * Draws cards with links that export data and file fields that import it. Exports are plain links,
 * while an import starts as soon as a file is chosen and goes through whileLoading, which shows
 * the field as busy and clears it afterwards. Replacing the whole database asks for confirmation
 * first. Imports of people end in the result dialog when the reply carries a report or a fault of
 * the file, and in a lasting error message otherwise.
 */
import "./index.css";
import { html, nothing, render } from "lit-html";
import { confirmImportDatabase } from "../../../lang/ru.json";
import { whileBusy } from "../../runtime/busy.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { isAdministrator } from "../../runtime/menu.ts";
import { DEFAULT_MESSAGE, messageText, showToast, UNTIL_CLOSED } from "../../runtime/messages.ts";
import type { Reply } from "../../runtime/requests.ts";
import { faultOfFile, sendFiles, uploadFiles } from "../../runtime/uploads.ts";
import { isResult, showResult } from "./result.ts";

/** Imports are answered when everything is there. Until then everybody looks elsewhere. */
const timeout = 3_600_000;

document.addEventListener("lang-ready", () => {
  const { dataInSystem, dataInSystemUsers, dataMiravoFormat, dataPellionFormat } = LANG_FILE.exportAndImport;
  // Built for everybody but put on the page only for an administrator; lit draws nothing in its
  // place for others.
  const wholeSystem = card("j-nuvel", dataInSystem, [
    exporting("j-export", "JSON", "/export"),
    importing("j-import", "JSON", nuvelImport),
  ]);
  const cards = [
    isAdministrator() ? wholeSystem : nothing,
    card("j-nuvel-workers", dataInSystemUsers, [
      exporting("j-export-json", "JSON", "/export/workers/json"),
      importing("j-import-json", "JSON", importPeople("import/workers/json")),
      exporting("j-export-xml", "XML", "/export/workers/xml"),
      importing("j-import-xml", "XML", importPeople("import/workers/xml")),
      exporting("j-export-csv", "CSV", "/export/workers/csv"),
      importing("j-import-csv", "CSV", importPeople("import/workers/csv")),
    ]),
    card("j-miravo", dataMiravoFormat, [
      exporting("j-export", "XLSX", "/export/miravo"),
      importing("j-import-xlsx", "XLSX", importPeople("import/miravo/xlsx")),
      importing("j-import", "XML", importPeople("import/miravo/xml")),
    ]),
    card("j-pellion", dataPellionFormat, [importing("j-import", "CSV", importPeople("import/pellion"))]),
  ];
  // The cards are drawn only now because their texts come from the dictionary.
  render(cards, find(".j-exchanges"));
});

/**
 * The name becomes a class of the card, so button classes such as j-import can recur in several
 * cards.
 */
function card(name: string, title: string, controls: unknown[]) {
  return html`
    <section class="card ${name}">
      <header class="card-header"><h2 class="card-title">${title}</h2></header>
      <div class="card-body">${controls}</div>
    </section>
  `;
}

/** The window that opens becomes a download, or tells why there is none. */
function exporting(name: string, format: string, address: string) {
  return html`
    <a class="btn ${name}" href=${address} target="_blank">
      <i class="fe fe-download"></i>${LANG_FILE.export} ${format}
    </a>
  `;
}

/**
 * The input is hidden from sight but sits inside the label, so a click on the label opens the file
 * chooser. The format also limits the choice: "XLSX" gives ".xlsx".
 */
function importing(name: string, format: string, load: (field: HTMLInputElement) => unknown) {
  return html`
    <label class="btn ${name}">
      <i class="fe fe-upload"></i>${LANG_FILE.import} ${format}
      <input
        class="visually-hidden"
        name="import-file"
        type="file"
        accept=".${format.toLowerCase()}"
        @change=${({ currentTarget }: Event) => load(currentTarget as HTMLInputElement)}
      />
    </label>
  `;
}

/** The whole database, in place of the present one. */
async function nuvelImport(field: HTMLInputElement): Promise<void> {
  // A dictionary that is older than the question lacks it.
  if (confirm(LANG_FILE.confirmImportDatabase ?? confirmImportDatabase))
    await whileLoading(field, (files) => uploadFiles("import", files, { timeout, isUrgent: true }));
  else field.value = "";
}

/** Adds people to those who are there. */
function importPeople(path: string): (field: HTMLInputElement) => Promise<void> {
  // The path is fixed when the card is drawn, and the field arrives with the change event.
  return (field) =>
    whileLoading(field, async (files) => {
      const { reply } = await sendFiles(path, files, { timeout, isQuiet: true });
      // The data decides, not the success of the request, because a refused file also brings data
      // that can be shown in detail. The dialog names the first file.
      if (isResult(reply?.data)) showResult(files[0]?.name ?? "", reply.data);
      else showFailure(reply);
    });
}

/**
 * The most specific text wins: a fault of the file itself, then the dictionary's message for the
 * code. With no reply at all the message is looked up among the timeouts, under the default code.
 */
function showFailure(reply: Reply | undefined): void {
  const code = reply?.messageCode ?? DEFAULT_MESSAGE;
  const text = faultOfFile(reply) ?? messageText(LANG_FILE.message, code, reply ? "error" : "timeout");
  showToast("error", text, UNTIL_CLOSED);
}

/** Afterwards the same file can be chosen again. */
async function whileLoading(
  field: HTMLInputElement,
  load: (files: FileList) => Promise<unknown>,
): Promise<void> {
  const { files } = field;
  // The label is what the user sees of the hidden input, so it is marked as busy; the field itself
  // only stands in when there is no label.
  if (files) await whileBusy(field.closest("label") ?? field, () => load(files));
  // Browsers fire change only when the choice differs from the last one, so the field has to be
  // emptied. That waits until the load has finished with the files.
  field.value = "";
}
