import { html, render } from "lit-html";
import { switchOff } from "../../../runtime/busy.ts";
import { find } from "../../../runtime/dom.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { QueryAjax } from "../../../runtime/requests.ts";
import { PeriodFields, type SetPeriod, WHOLE_WEEK } from "../../../widgets/periodFields.ts";
import { weekdayNames } from "../../../widgets/periodTable.ts";
import { blockModeSelect } from "./blockModes.ts";

const OPENING_TIMEOUT_MS = 15_000;

/** A time of the week in which the door is in a mode of its own. */
interface ModePeriod extends SetPeriod {
  number: number;
  mode?: number;
}

const numbers = [1, 2];

const box = find(".j-controller-mode-zones");
const fields = new Map<number, PeriodFields>();

/** The controller whose periods are shown. Without one the form holds defaults, which must be neither changed nor saved. */
let controllerId: number | undefined;

/** Whether they have been changed since they were loaded. */
let areChanged = false;

type Save = (periods: object[], button: HTMLElement) => void;

export function startModeZones(save: Save): void {
  render(formTemplate(save), box);
  for (const number of numbers) fields.set(number, new PeriodFields(find(`.j-period-${number}`, box)));
  ClearingModeZonesController();
  box.addEventListener("change", () => {
    areChanged = true;
  });
}

function formTemplate(save: Save) {
  const { activate, controllers } = LANG_FILE;
  const days = weekdayNames();
  return html`
    <header class="card-header"><h2 class="card-title">${controllers.modeZones.title}</h2></header>
    <table class="j-timezones">
      <thead>
        <tr>${[activate, ...days].map((title) => html`<th>${title}</th>`)}</tr>
      </thead>
      ${numbers.map((number) => periodTemplate(number, days))}
    </table>
    <footer class="card-footer">
      <button
        class="btn btn-primary j-save-zones"
        type="button"
        @click=${() => submit(save)}
      >${LANG_FILE.save}</button>
    </footer>
  `;
}

function periodTemplate(number: number, days: string[]) {
  const { activate, controllers, week } = LANG_FILE;
  const box = (name: string, label: string) =>
    html`<td><input class="form-check-input" type="checkbox" name=${name} aria-label=${label} /></td>`;
  const time = (name: string, label: string, text: string) =>
    html`<input class="form-control time" name=${name} aria-label=${label} placeholder=${text} />`;
  return html`
    <tbody class="j-period-${number}">
      <tr>${box("active", activate)} ${days.map((day, place) => box(`day[${place + 1}]`, day))}</tr>
      <tr>
        <td colspan="4">
          <span class="form-label">${week.from} / ${week.to}</span>
          <div class="period-times">
            ${time(`from-${number}`, week.from, "00:00")} ${time(`to-${number}`, week.to, "23:59")}
          </div>
        </td>
        <td colspan="4">
          <label><span class="form-label">${controllers.blockMode.title}</span>${blockModeSelect("mode")}</label>
        </td>
      </tr>
    </tbody>
  `;
}

/** Asks for the periods of a controller. One without block modes refuses. */
export async function loadModeZones(id: number, isWanted: () => boolean): Promise<void> {
  const { ok, reply } = await QueryAjax<ModePeriod[]>({
    url: `controller/${id}/modeZones`,
    method: "GET",
    timeout: OPENING_TIMEOUT_MS,
  });
  if (!ok || !Array.isArray(reply.data) || !isWanted()) return;
  for (const period of reply.data) showPeriod(period);
  controllerId = id;
}

export function ClearingModeZonesController(): void {
  controllerId = undefined;
  areChanged = false;
  for (const number of numbers) showPeriod({ number, ...WHOLE_WEEK });
}

/** Lets the periods be changed once they are those of the controller, and saved while it takes commands. */
export function allowSavingModeZones(isReady: boolean): void {
  find(".j-timezones", box).inert = controllerId === undefined;
  switchOff(saveButton(), !isReady || controllerId === undefined);
}

function showPeriod({ number, mode = 0, ...period }: ModePeriod): void {
  fields.get(number)?.show(period);
  modeSelect(number).value = String(mode);
}

/** Whether all hours can be taken. One that can't says so. */
export function areModeZonesReadable(): boolean {
  return [...fields.values()].every((period) => period.isReadable());
}

/** Nothing, unless somebody has changed them: the controller would get them anew. */
export function changedModeZones() {
  return areChanged ? typedPeriods() : undefined;
}

function typedPeriods() {
  return numbers.map((number) => ({
    number,
    ...fields.get(number)?.read(),
    mode: Number(modeSelect(number).value),
  }));
}

function modeSelect(number: number): HTMLSelectElement {
  return find(`.j-period-${number} [name="mode"]`, box);
}

function submit(save: Save): void {
  if (areModeZonesReadable()) save(typedPeriods(), saveButton());
}

function saveButton(): HTMLButtonElement {
  return find(".j-save-zones", box);
}
