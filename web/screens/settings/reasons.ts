/*
 * Shows the list of lock reasons and lets the user add, edit and delete them. Adding and editing
 * share one dialog, which differs by whether a stored reason is passed in. The same refresh
 * function is handed to each command, so the list is loaded again from the server instead of being
 * changed in place. A shared counter of openings makes sure that a late record doesn't open a
 * dialog nobody waits for.
 */
import { html, nothing } from "lit-html";
import type { ListedReason } from "../../../src/routes/reasonsLockController.ts";
import { whileBusy } from "../../runtime/busy.ts";
import { runCommand } from "../../runtime/command.ts";
import { isTyping, openingOf } from "../../runtime/dialogs.ts";
import { find } from "../../runtime/dom.ts";
import { Form, focusFirstField } from "../../runtime/forms.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { LatestAnswer } from "../../runtime/latest.ts";
import { filled } from "../../runtime/readers.ts";
import { getList, getRecord } from "../../runtime/requests.ts";
import { iconButton } from "../../widgets/cells.ts";
import { drawDialog } from "../../widgets/dialog.ts";
import { ShortTable } from "../../widgets/shortTable.ts";

type Reason = Pick<ListedReason, "id" | "fullTitel" | "abbreviation">;

/**
 * Looked up when the module loads, so the element must be in the page by then.
 */
const box = find(".j-reasons");

/** Of two reasons that were asked for, the last one is edited. */
const openings = new LatestAnswer();

/** Why people are locked out. */
export function startReasons(): void {
  const { abbreviation, cause, empty } = LANG_FILE.settings.reasonLock.table;
  const reasons = new ShortTable<ListedReason>(find(".j-reason-list", box), {
    columns: [
      { title: abbreviation, width: 11, cell: ({ abbreviation }) => abbreviation },
      { title: cause, cell: ({ fullTitel }) => fullTitel },
      { title: "", class: "cell-actions", width: 7, cell: buttons },
    ],
    emptyText: empty,
  });
  const refresh = () => getReasonsLock(reasons);
  reasons.onClick("j-edit", ({ id }, button) => editReason(id, button, refresh));
  reasons.onClick("j-del", ({ id }, button) =>
    runCommand({ url: `reason-lock/${id}`, method: "DELETE", button, message: null, refresh }),
  );
  find(".j-add-reason", box).addEventListener("click", () => {
    // Drops an edit whose record is still on its way. Otherwise its dialog could open on top of
    // the empty one.
    openings.end();
    openReason(refresh);
  });
  void refresh();
}

/** A reason in use can't be deleted. */
function buttons({ isDelete }: ListedReason) {
  // The flag comes from the server with each row. Without it the row has just the edit button.
  return html`
    ${iconButton("j-edit", "edit", LANG_FILE.edit)}
    ${isDelete ? iconButton("j-del", "trash", LANG_FILE.del) : nothing}
  `;
}

function getReasonsLock(reasons: ShortTable<ListedReason>): Promise<void> {
  return reasons.load(getList("reasons-lock"));
}

/**
 * The row gives only the id. The record itself is read anew, so the dialog starts from what the
 * server holds now and not from the list, which may be old.
 */
async function editReason(id: number, button: HTMLElement, refresh: () => unknown): Promise<void> {
  const isWanted = openings.open();
  const reason = await whileBusy(button, () => getRecord<Reason>(`reason-lock/${id}`));
  // The dialog opens only if the record came, no other opening has followed and the user isn't
  // typing at that moment.
  if (reason && isWanted() && !isTyping()) openReason(refresh, reason);
}

/**
 * With a stored reason of id 5 the dialog sends PUT to reason-lock/5, without one POST to
 * reason-lock. Title and button text follow the same choice.
 */
function openReason(refresh: () => unknown, stored?: Reason): void {
  const { title, titleEdit, cause, abbreviation } = LANG_FILE.settings.reasonLock.modal;
  const field = (name: string, label: string) => html`
    <label>
      <span class="form-label required">${label}</span>
      <input class="form-control" name=${name} autocomplete="off" />
    </label>
  `;
  const dialog = drawDialog("reason-lock-modal", {
    title: stored ? titleEdit : title,
    body: html`<div class="form-rows">${field("fullTitel", cause)} ${field("abbreviation", abbreviation)}</div>`,
    foot: html`<button class="btn btn-primary" type="submit">${stored ? LANG_FILE.save : LANG_FILE.add}</button>`,
    // The handler uses the form and the dialog, which are declared later. It can't run before the
    // dialog is shown, and by then both exist.
    onSubmit: (button) => {
      // Both fields must be filled. If the form gives nothing back, no request is sent and the
      // dialog stays open.
      const reason = form.read();
      if (reason)
        void runCommand({
          url: stored ? `reason-lock/${stored.id}` : "reason-lock",
          method: stored ? "PUT" : "POST",
          data: reason,
          button,
          opening: openingOf(dialog),
          message: null,
          refresh,
        });
    },
  });
  // The order matters: the form needs the drawn dialog, the fields are filled before it is shown,
  // and the focus can be set only once it is visible.
  const form = new Form(dialog, { fullTitel: filled, abbreviation: filled });
  form.fill(stored);
  dialog.showModal();
  focusFirstField(dialog);
}
