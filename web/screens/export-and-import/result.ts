/*
 * Shows in a dialog what an import of people led to. isResult tells whether the data of a reply
 * can be shown here, and showResult then turns it into a section with either the counts and the
 * people left out, or the fault of the file. Sections gather in a shared list while the dialog is
 * open, so a second import adds to the first, and closing the dialog empties the list.
 */
import { html, nothing } from "lit-html";
import type { FileFault, ImportReport } from "../../../src/core/personnelImport.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { getActiveNumIdentifier } from "../../widgets/cardNumbers.ts";
import { drawDialog } from "../../widgets/dialog.ts";

/** What became of the people of a file, or why nobody was taken out of it. */
type ImportResult = ImportReport | FileFault;

/**
 * The first key marks a report and the other three a fault of the file. Each kind of fault needs
 * its key here and its branch in faultOf.
 */
const kinds = ["imported", "encoding", "titles", "cells"];

/** Refusals of other kinds have other data, or none. */
export function isResult(data: unknown): data is ImportResult {
  // Object() turns null and undefined into an empty object, for which the check is simply false;
  // Object.hasOwn would throw on them.
  return kinds.some((kind) => Object.hasOwn(Object(data), kind));
}

type LeftOut = ImportReport["leftOut"][number];

/** The results of several files stand together, until somebody closes them. */
const results: unknown[] = [];

/**
 * Every call draws the dialog again with all the sections gathered so far.
 */
export function showResult(file: string, result: ImportResult): void {
  results.push(html`
    <section class="import-result">
      <h3>${file}</h3>
      ${"imported" in result ? reportOf(result) : faultOf(result)}
    </section>
  `);
  const foot = html`<button class="btn j-close" type="button">${LANG_FILE.close}</button>`;
  const dialog = drawDialog("import-result", { title: LANG_FILE.import, body: results, foot });
  // An open dialog already has its listener and has been shown, so drawing the new section was
  // enough.
  if (dialog.open) return;
  // The array is emptied in place, as it is a constant that later calls go on filling. The
  // listener goes after one use, because the next opening adds another.
  dialog.addEventListener("closed", () => results.splice(0), { once: true });
  dialog.showModal();
}

/**
 * The counts are always shown, even at 0. The other parts appear only if they have something to
 * tell, such as an error that stopped the import.
 */
function reportOf(report: ImportReport) {
  const { imported, refused, cards, columnsLeftOut, openDepartments, leftOut, more, error } = report;
  const texts = LANG_FILE.exportAndImport;
  return html`
    <p>
      ${texts.imported}: <strong>${imported}</strong><br />
      ${texts.refused}: <strong>${refused}</strong><br />
      ${texts.cards}: <strong>${cards}</strong>
    </p>
    ${columnsLeftOut.length ? html`<p>${texts.columnsLeftOut}: ${columnsLeftOut.join(", ")}</p>` : nothing}
    ${openDepartments.length ? html`<p>${texts.openDepartments}: ${openDepartments.join(", ")}</p>` : nothing}
    ${error ? html`<p>${texts.stopped}: ${error}</p>` : nothing}
    ${listOf(leftOut.map((left) => [titleOf(left), reasonOf(left)]))}
    ${more ? html`<p>${texts.more}: ${more}</p>` : nothing}
  `;
}

/**
 * The checks narrow the type step by step, so what is left after the first two is the fault with
 * cells.
 */
function faultOf(fault: FileFault) {
  const { wrongEncoding, wrongTitles, badCells, row: rowTitle } = LANG_FILE.exportAndImport;
  if ("encoding" in fault) return html`<p>${wrongEncoding} ${fault.encoding}</p>`;
  if ("titles" in fault) return html`<p>${wrongTitles}</p><p>${fault.titles.join(", ")}</p>`;
  return html`
    <p>${badCells}</p>
    ${listOf(fault.cells.map(({ row, title, text }) => [`${rowTitle} ${row}, ${title}`, text]))}
  `;
}

function listOf(entries: readonly (readonly [title: string, text: string])[]) {
  // Without this an empty dl would stand in the dialog.
  if (entries.length === 0) return nothing;
  return html`
    <dl>
      ${entries.map(([title, text]) => html`<div><dt>${title}</dt><dd>${text}</dd></div>`)}
    </dl>
  `;
}

/** What is no number stands as it does in the file. */
function titleOf({ name, card }: LeftOut): string {
  // Only 1 to 12 hexadecimal digits, in either case, are converted: "00A1" is, while "12-34" stays
  // as it is. A missing card is dropped below, and a missing name becomes "-".
  const number = card && /^[\dA-F]{1,12}$/i.test(card) ? getActiveNumIdentifier(card) : card;
  return [name || "-", number].filter(Boolean).join(", ");
}

function reasonOf({ reason, details }: LeftOut): string {
  const { noName, namesake, wrongCard, invalid } = LANG_FILE.exportAndImport;
  const knownCard = LANG_FILE.message.error.INDENTIFIER_ADD_ERROR_ALREADY_EXIST;
  // The reason is itself the key into these texts, so a new reason needs its entry here. A card
  // that is already known borrows the text of the general error message.
  const text = { noName, namesake, wrongCard, invalid, knownCard }[reason];
  return details ? `${text}: ${details}` : text;
}
