/*
 * Asks for a card's number before deleting the card for good, then points to the synchronisation
 * page. The first dialog is drawn, filled with the number, tied to the typed confirmation and only
 * then shown. Its submit handler sends the deletion, and the notice follows if that succeeded.
 */
import { html } from "lit-html";
import { unsafeHTML } from "lit-html/directives/unsafe-html.js";
import type { ListedCard } from "../../../src/routes/mangment/identifiersController.ts";
import { runCommand } from "../../runtime/command.ts";
import { openingOf } from "../../runtime/dialogs.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { getActiveNumIdentifier, getEmMarine } from "../../widgets/cardNumbers.ts";
import { drawDialog } from "../../widgets/dialog.ts";
import { askForWord } from "../../widgets/typedConfirmation.ts";

/** Deletes a removed card for good, once the user has typed its number. */
export function openFinalRemoval({ id, number }: ListedCard, refresh: () => unknown): void {
  // The same string goes into the title, into the text and into the check of what was typed. If
  // they came from different notations, the user would copy a number that isn't accepted.
  const shown = getActiveNumIdentifier(number);
  const { title, text } = LANG_FILE.identifiersManagement.deleteModal;
  const dialog = drawDialog("modal-delete-identifier", {
    title: `${title} ${shown}`,
    // Each language puts the number where it belongs.
    body: html`
      <div id="delete-card-text">${unsafeHTML(text)}</div>
      <input
        class="form-control mt-3 j-input-number"
        aria-labelledby="delete-card-text"
        autocomplete="off"
        spellcheck="false"
        autofocus
      />
    `,
    foot: html`<button class="btn j-btn-del" type="submit">${LANG_FILE.del}</button>`,
    // The opening is noted before the request, so the command knows which showing of the dialog it
    // belongs to. A failed deletion gives a falsy result and brings no notice.
    onSubmit: async (button) => {
      const url = `identifier/delete/${id}`;
      const opening = openingOf(dialog);
      const isDeleted = await runCommand({ url, method: "DELETE", button, opening, refresh });
      if (isDeleted) openNotice(number);
    },
  });
  // The places are elements inside the dictionary's text, so they exist only after the dialog has
  // been drawn. A text may hold several of them, or none. Setting textContent keeps the number
  // from being read as markup.
  for (const place of dialog.querySelectorAll(".j-identifier-number")) place.textContent = shown;
  askForWord(find(".j-input-number", dialog), find(".j-btn-del", dialog), shown);
  dialog.showModal();
}

/** The controllers may still know the card. */
function openNotice(number: string): void {
  // The title uses the Em-Marine notation, which can differ from the one the user has just typed.
  const { title, text, bttnSync, bttnClose } = LANG_FILE.identifiersManagement.deleteAttentionModal;
  drawDialog("modal-attention-delete-identifier", {
    title: `${title} ${getEmMarine(number)}`,
    body: text,
    foot: html`
      <a class="btn btn-primary" href="/sync-indentifiers.html">${bttnSync}</a>
      <button class="btn j-close" type="button">${bttnClose}</button>
    `,
  }).showModal();
}
