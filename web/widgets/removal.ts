import { html } from "lit-html";
import { unsafeHTML } from "lit-html/directives/unsafe-html.js";
import { runCommand } from "../runtime/command.ts";
import { openingOf } from "../runtime/dialogs.ts";
import { find } from "../runtime/dom.ts";
import { LANG_FILE } from "../runtime/language.ts";
import { trunc } from "../runtime/text.ts";
import { drawDialog } from "./dialog.ts";
import { askForWord } from "./typedConfirmation.ts";

/** Is typed for a device that doesn't tell its model. */
const DEFAULT_WORD = "DELETE";

interface Device {
  title: string;
  /** What is deleted, as an address of the server. */
  url: string;
  id: number;
  type?: string | null;
  name?: string | null;
  /** Brings the list up to date from which the device came. */
  refresh: () => Promise<void>;
}

/** Deletes a device once the user has typed its model name. */
export function openRemoval({ title, url, id, type, name, refresh }: Device): void {
  const dialog = drawDialog("modal-delete", {
    title: `${title} #${id}`,
    // The only text with markup of its own: each language puts the two names where they belong.
    body: html`
      <div id="delete-text">${unsafeHTML(LANG_FILE.removeText)}</div>
      <input
        class="form-control mt-3 j-input-type"
        type="text"
        aria-labelledby="delete-text"
        autocomplete="off"
        spellcheck="false"
        autofocus
      />
    `,
    foot: html`<button class="btn j-btn-del" type="submit">${LANG_FILE.del}</button>`,
    onSubmit: (button) => runCommand({ url, method: "DELETE", button, opening: openingOf(dialog), refresh }),
  });
  const word = type || DEFAULT_WORD;
  find(".j-type-name", dialog).textContent = `${type ?? ""} ${trunc(name ?? "")}`.trim() || `#${id}`;
  find(".j-type", dialog).textContent = word;
  askForWord(find(".j-input-type", dialog), find(".j-btn-del", dialog), word);
  dialog.showModal();
}
