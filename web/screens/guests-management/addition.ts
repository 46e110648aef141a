import { html } from "lit-html";
import type { ListedCard } from "../../../src/routes/mangment/identifiersController.ts";
import { runCommand } from "../../runtime/command.ts";
import { openingOf } from "../../runtime/dialogs.ts";
import { find } from "../../runtime/dom.ts";
import { Form, focusFirstField, tellOfEmptyFields } from "../../runtime/forms.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { CardNumberFields, cardNumberTemplate } from "../../widgets/cardNumberFields.ts";
import { drawDialog } from "../../widgets/dialog.ts";
import type { PagedTable } from "../../widgets/table.ts";

/** A new guest card needs only its number: it gets its terms when it's lent. */
export function startAddition(cards: PagedTable<ListedCard>): void {
  const dialog = drawDialog("identifier-modal", {
    title: LANG_FILE.identifierModal.newCard,
    body: cardNumberTemplate(),
    foot: html`<button class="btn btn-primary j-add-btn" type="submit">${LANG_FILE.add}</button>`,
    onSubmit: async (button) => {
      const opening = openingOf(dialog);
      if (!(await number.isReady(button, opening))) return;
      const typed = form.read();
      if (!typed) tellOfEmptyFields(dialog);
      else
        void runCommand({
          url: "identifier/guest",
          method: "POST",
          data: { number: typed.number?.DALLAS, identifierTypeId: number.typeId },
          button,
          opening,
          message: null,
          refresh: () => cards.reload(),
        });
    },
  });
  const number = new CardNumberFields(dialog);
  const form = new Form(dialog, { number: number.read });
  dialog.addEventListener("closed", () => form.fill());
  find(".j-add-card").addEventListener("click", () => {
    dialog.showModal();
    focusFirstField(dialog);
    number.start();
  });
}
