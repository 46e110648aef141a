import { html } from "lit-html";
import type { Opening } from "../runtime/dialogs.ts";
import { LANG_FILE } from "../runtime/language.ts";
import type { Reply } from "../runtime/requests.ts";
import { drawDialog } from "./dialog.ts";

/**
 * Offers to load a record anew when its save was refused because it has changed since it was opened. Whoever closes the
 * question keeps what was typed.
 */
export function offerReload(code: Reply["messageCode"], reload: () => unknown): void {
  if (code !== "RECORD_UPDATE_ERROR_OUTDATED") return;
  const { title, text, load } = LANG_FILE.outdatedRecord;
  const dialog = drawDialog("outdated-record", {
    title,
    body: text,
    foot: html`<button class="btn btn-primary" type="submit">${load}</button>`,
    onSubmit: () => {
      dialog.close();
      reload();
    },
  });
  dialog.showModal();
}

/** The same for what a dialog has sent: it closes before `reload` shows the record as it is now. */
export function orReload({ isOpen, close }: Opening, reload: () => unknown) {
  return (code: Reply["messageCode"]): void => {
    if (!isOpen()) return;
    offerReload(code, () => {
      close();
      reload();
    });
  };
}
