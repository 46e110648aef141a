/*
 * Builds lit templates for labelled form controls. The input stands inside its label, which ties
 * the two together without an id, and a dialog finds the input by `name`.
 */
import { html } from "lit-html";

/** The field of a `DateTimePicker`. */
export function dateField(name: string, label: string, isRequired = false) {
  return html`
    <label>
      <span class="form-label ${isRequired ? "required" : ""}">${label}</span>
      <input class="form-control" name=${name} autocomplete="off" />
    </label>
  `;
}

export function checkBox(name: string, label: string) {
  return html`
    <label class="form-check">
      <input class="form-check-input" name=${name} type="checkbox" />
      <span class="form-check-label">${label}</span>
    </label>
  `;
}
