/*
 * Shows the facts of one absence period in a dialog and, on submit, sends its deletion with the
 * typed reason. The submit handler leaves the rest to runCommand, which gets onDeleted as its
 * refresh and, for a refusal, reload wrapped by orReload. The period must be a stored one, since
 * its id goes into the address.
 */
import { html } from "lit-html";
import { runCommand } from "../../../runtime/command.ts";
import { openingOf } from "../../../runtime/dialogs.ts";
import { Form } from "../../../runtime/forms.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { ShowMessage } from "../../../runtime/messages.ts";
import { filled } from "../../../runtime/readers.ts";
import { drawDialog } from "../../../widgets/dialog.ts";
import { orReload } from "../../../widgets/outdatedRecord.ts";
import { type Period, periodFacts } from "./periods.ts";

/** Deletes a stored period, once the user has said why. */
export function openPeriodRemoval(period: Period, onDeleted: () => void, reload: () => unknown): void {
  const { title, comment } = LANG_FILE.employee.absenceTime.modalDel;
  const dialog = drawDialog("delete-absence-time-modal", {
    title,
    body: html`
      <dl class="facts">${periodFacts(period).map(([label, text]) => html`<dt>${label}</dt><dd>${text}</dd>`)}</dl>
      <div class="form-rows">
        <label>
          <span class="form-label required">${comment}</span>
          <input class="form-control" name="comment" autocomplete="off" autofocus />
        </label>
      </div>
    `,
    foot: html`<button class="btn btn-danger j-del-btn" type="submit">${LANG_FILE.del}</button>`,
    // An empty reason makes the reading fail: the message is shown and no request goes out.
    // Otherwise updatedAt travels with the reason, as it was when the period was listed.
    onSubmit: (button) => {
      const typed = new Form(dialog, { comment: filled }).read();
      // The command and orReload get the same opening, so both refer to the same showing of the
      // dialog.
      const opening = openingOf(dialog);
      if (!typed) ShowMessage("error", "EMPTY_INPUT");
      else
        void runCommand({
          url: `reason-lock-employee/${period.id}`,
          method: "DELETE",
          data: { deleteDescription: typed.comment, updatedAt: period.updatedAt },
          button,
          opening,
          refused: orReload(opening, reload),
          message: null,
          refresh: onDeleted,
        });
    },
  });
  dialog.showModal();
}
