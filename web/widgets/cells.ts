/* What the rows of many lists have in common. */
import "./cells.css";
import { html, nothing } from "lit-html";
import type { GrantedRoute } from "../../src/core/systemUser/roleRoutesRulesList.ts";
import { LANG_FILE, textUnder } from "../runtime/language.ts";
import { mayCall } from "../runtime/menu.ts";
import { trunc } from "../runtime/text.ts";
import { helpMark } from "./help.ts";
import { off } from "./off.ts";

/** A name with the "?" that shows the description. */
export function nameWithHelp(name: string, desc: string | null | undefined, longest = 500) {
  return html`${trunc(name)} ${helpMark(desc && trunc(desc, longest))}`;
}

export function activeSwitch(label: string, state: string | null | undefined, isOff = false) {
  return html`<label class="form-switch">
    <input
      class="form-check-input j-switch-state"
      type="checkbox"
      role="switch"
      aria-label=${label}
      .checked=${state === "ACTIVE"}
      ${off(isOff)}
    />
  </label>`;
}

/** What a bin deletes is gone at the first click, and the second of a double click does nothing. */
export function iconButton(name: string, icon: string, label: string, isOff = false) {
  return html`
    <button
      class="btn btn-icon ${name}"
      type="button"
      aria-label=${label}
      data-tip
      ?data-deletes=${icon === "trash"}
      ${off(isOff)}
    >
      <i class="fe fe-${icon}"></i>
    </button>
  `;
}

/** An icon button for those who may call the route behind it. */
export function grantedButton(route: GrantedRoute, ...button: Parameters<typeof iconButton>) {
  return mayCall(route) ? iconButton(...button) : nothing;
}

/** Stands in the head of a card, which it gives all the room below the header. */
export function fullscreenButton() {
  return html`
    <button class="btn btn-icon" type="button" data-toggle="card-fullscreen" aria-label=${LANG_FILE.fullscreen} data-tip>
      <i class="fe fe-maximize"></i>
    </button>
  `;
}

/** Saves a file of the server. The page stays, also when the file is gone. */
export function downloadLink(address: string) {
  return html`
    <a class="btn btn-icon" href=${address} download aria-label=${LANG_FILE.backupPage.files.download} data-tip>
      <i class="fe fe-download"></i>
    </a>
  `;
}

/** What a history tells of a change: the text of its message, with the key below. */
export function changeText(codeEvent: string) {
  const { ok, error } = LANG_FILE.message;
  const text = textUnder(ok, codeEvent) ?? textUnder(error, codeEvent) ?? codeEvent;
  return html`<div class="cell-main change-text">${text}</div><div>${codeEvent}</div>`;
}

/** A device that was only found can come into the system on its own or in the place of another. */
export function newcomerButtons(replace: string) {
  return html`
    <button class="btn btn-primary j-btn-add" type="button">${LANG_FILE.add}</button>
    <button class="btn j-btn-replace" type="button">${replace}</button>
  `;
}
