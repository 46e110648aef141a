import { html } from "lit-html";
import { runCommand } from "../runtime/command.ts";
import { openingOf } from "../runtime/dialogs.ts";
import { find } from "../runtime/dom.ts";
import { drawDialog } from "./dialog.ts";

/** Blanks around the reason don't count. */
const SHORTEST_REASON = 5;

interface Restoration {
  title: string;
  /** What is restored, each with its label. Empty ones are left out. */
  facts: readonly (readonly [label: string, text: unknown])[];
  reasonLabel: string;
  button: string;
  /** Where the reason is sent, as an address of the server. */
  url: string;
  /** Brings the list up to date from which the record came. */
  refresh: () => unknown;
}

/** Restores what was removed, once the user has said why. */
export function openRestoration({ title, facts, reasonLabel, button, url, refresh }: Restoration): void {
  const reason = () => find<HTMLInputElement>('[name="comment"]', dialog).value;
  const check = () => {
    find<HTMLButtonElement>(".j-btn-restore", dialog).disabled = reason().trim().length < SHORTEST_REASON;
  };
  const dialog = drawDialog("restore-modal", {
    title,
    body: html`
      <dl class="facts">
        ${facts.filter(([, text]) => text).map(([label, text]) => html`<dt>${label}</dt><dd>${text}</dd>`)}
      </dl>
      <label class="form-label">
        ${reasonLabel}
        <input class="form-control" name="comment" autocomplete="off" autofocus @input=${check} />
      </label>
    `,
    foot: html`<button class="btn btn-primary j-btn-restore" type="submit" disabled>${button}</button>`,
    onSubmit: (button) =>
      runCommand({
        url,
        method: "PUT",
        data: { comment: reason() },
        button,
        opening: openingOf(dialog),
        refresh,
      }),
  });
  dialog.showModal();
}
