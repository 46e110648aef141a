import { html, nothing, render } from "lit-html";
import { LANG_FILE } from "../runtime/language.ts";

interface DialogParts {
  title: unknown;
  body: unknown;
  foot?: unknown;
  isWide?: boolean;
  /** Gets the button of the form, which Enter presses too. */
  onSubmit?: (button: HTMLElement) => unknown;
}

/** The dialog of a widget, drawn anew. It comes into the page when it's first wanted. */
export function drawDialog(id: string, parts: DialogParts): HTMLDialogElement {
  const dialog = document.querySelector<HTMLDialogElement>(`dialog#${id}`) ?? addDialog(id);
  const { title, body, foot, isWide = false, onSubmit } = parts;
  const submit = (event: SubmitEvent) => {
    event.preventDefault();
    if (event.submitter) onSubmit?.(event.submitter);
  };
  dialog.classList.toggle("is-wide", isWide);
  // Each opening starts with fields of its own.
  if (!dialog.open) render(nothing, dialog);
  render(
    html`
      <form novalidate @submit=${submit}>
        <div class="dialog-head">
          <h2 id="${id}-title" class="dialog-title">${title}</h2>
          <button class="btn-close j-close" type="button" aria-label=${LANG_FILE.close}></button>
        </div>
        <div class="dialog-body">${body}</div>
        ${foot ? html`<div class="dialog-foot">${foot}</div>` : nothing}
      </form>
    `,
    dialog,
  );
  return dialog;
}

function addDialog(id: string): HTMLDialogElement {
  const dialog = document.createElement("dialog");
  dialog.id = id;
  dialog.setAttribute("aria-labelledby", `${id}-title`);
  document.body.append(dialog);
  return dialog;
}
