import { html } from "lit-html";
import type { ListedCard } from "../../../src/routes/mangment/identifiersController.ts";
import { runCommand } from "../../runtime/command.ts";
import { openingOf } from "../../runtime/dialogs.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { getEmMarine } from "../../widgets/cardNumbers.ts";
import { drawDialog } from "../../widgets/dialog.ts";
import { orReload } from "../../widgets/outdatedRecord.ts";
import type { PagedTable } from "../../widgets/table.ts";
import { Guest, guestFields } from "./guest.ts";
import { PersonPicker } from "./personPicker.ts";
import { TermsDialog } from "./terms.ts";

/** Binds the buttons by which a guest card goes out, is prolonged and comes back. */
export function startLending(cards: PagedTable<ListedCard>): void {
  const { giveGuestIdentifierModal, editDataGuestIdentifierModal } = LANG_FILE.guestsManagementPage;
  const refresh = () => cards.reload();

  const toGuest = new TermsDialog({
    id: "give-guest-identifier-modal",
    texts: giveGuestIdentifierModal,
    fields: guestFields(),
    holder: (box, onChange) => new Guest(box, onChange),
    url: () => "guest",
    method: "POST",
    refresh,
  });
  cards.onClick("j-give-guest-identifier-btn", (card) => toGuest.open(card));

  const toEmployee = new TermsDialog({
    id: "give-employee-identifier-modal",
    texts: giveGuestIdentifierModal,
    fields: html`
      <div>
        <label class="form-label required" for="employee-list">${giveGuestIdentifierModal.employeeSelect}</label>
        <select id="employee-list"></select>
      </div>
    `,
    holder: (box, onChange) => new PersonPicker(find("#employee-list", box), "employeesActive", onChange),
    url: () => "employee/identifier",
    method: "POST",
    refresh,
  });
  cards.onClick("j-give-employee-identifier-btn", (card) => toEmployee.open(card));

  const change = new TermsDialog({
    id: "edit-data-guest-identifier",
    texts: editDataGuestIdentifierModal,
    url: ({ id }) => `identifier/guest/${id}`,
    method: "PUT",
    refresh,
  });
  cards.onClick("j-edit-data-identifier", (card) => change.open(card, card));
  cards.onClick("j-pick-up-identifier-btn", (card) => openReturn(card, refresh));
}

function openReturn({ id, number, employeeId }: ListedCard, refresh: () => unknown): void {
  const { title, text, button } = LANG_FILE.guestsManagementPage.pickUpIdentifierModal;
  const dialog = drawDialog("pick-up-identifier-modal", {
    title: `${title} ${getEmMarine(number)}`,
    body: text,
    foot: html`<button class="btn btn-primary j-pick-up-btn" type="submit" autofocus>${button}</button>`,
    onSubmit: (button) => {
      const opening = openingOf(dialog);
      void runCommand({
        url: `identifier/guest/${id}`,
        method: "DELETE",
        data: { employeeId },
        button,
        opening,
        refused: orReload(opening, refresh),
        refresh,
      });
    },
  });
  dialog.showModal();
}
