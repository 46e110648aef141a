import { html, render } from "lit-html";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { type Kind, kinds } from "./kinds.ts";

/** Offered whatever the filter says. */
const always = ["arrivals-and-departures", "stricly", "floating"];

const box = find(".j-report-kinds");

/** Lets the user tick what the timesheet shows. */
export function drawTicks(onChange: () => void): void {
  const { listOfSheets } = LANG_FILE.reports;
  const tick = ({ type, title }: Kind, place: number) => html`
    <label class="report-kind" ?hidden=${!always.includes(type)}>
      <input
        class="form-check-input"
        type="checkbox"
        name="report-type"
        value=${type}
        ?checked=${place === 0}
        @change=${onChange}
      />
      ${listOfSheets[title]}
    </label>
  `;
  render(kinds.map(tick), box);
}

/** A tick counts also while it isn't on offer. */
export function offer(types: readonly string[], isOffered: boolean): void {
  for (const type of types) find(`label:has([value="${type}"])`, box).hidden = !isOffered;
}

export function withdraw(types: readonly string[]): void {
  offer(types, false);
  for (const type of types) find<HTMLInputElement>(`[value="${type}"]`, box).checked = false;
}

/** The kinds that are shown and those that aren't. Without a tick the first one is. */
export function getTimesheetFilterParameter(): { active: Kind[]; notActive: Kind[] } {
  const isTicked = ({ type }: Kind) => box.querySelector(`[value="${type}"]:checked`) !== null;
  const ticked = kinds.filter(isTicked);
  const active = ticked.length ? ticked : kinds.slice(0, 1);
  return { active, notActive: kinds.filter((kind) => !active.includes(kind)) };
}
