import { html } from "lit-html";

/** The "?" that shows a description while it has the focus; hidden without one. */
export function helpMark(description: string | null | undefined, classes = "") {
  return html`<span
    class="form-help ${classes} ${description ? "" : "collapse"}"
    tabindex="0"
    role="note"
    aria-label=${description ?? ""}
    >?</span
  >`;
}
