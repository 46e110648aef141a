import { html } from "lit-html";
import { LANG_FILE } from "../../../runtime/language.ts";

/** The modes that a door can be switched to, in the order in which every list offers them. */
const modes = [
  [0, "NORMAL_MODE"],
  [1, "BLOCK_MODE"],
  [3, "WAIT_MODE"],
  [2, "FREE_MODE"],
] as const;

export function blockModeSelect(name: string, chosen = 0) {
  const option = ([code, text]: (typeof modes)[number]) =>
    html`<option value=${code} .selected=${code === chosen}>${LANG_FILE.controllers.blockMode[text]}</option>`;
  return html`<select class="form-select" name=${name}>${modes.map(option)}</select>`;
}
