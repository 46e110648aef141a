import { html } from "lit-html";
import { LANG_FILE } from "../runtime/language.ts";
import type { Reply } from "../runtime/requests.ts";
import { drawDialog } from "./dialog.ts";

/**
 * Offers to load a record anew when its save was refused because somebody else has changed it. Whoever closes the question
 * keeps what was typed.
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
