import { html, render } from "lit-html";
import { switchOff } from "../../../runtime/busy.ts";
import { runCommand } from "../../../runtime/command.ts";
import { find } from "../../../runtime/dom.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { QueryAjax } from "../../../runtime/requests.ts";
import { TimePicker } from "../../../widgets/datePicker.ts";
import { checkedBox, daysOf, showDays } from "../../../widgets/weekdays.ts";
import { blockModeSelect } from "./blockModes.ts";

const EVERY_DAY = 127;
const LAST_MINUTE = 86_340_000;
const OPENING_TIMEOUT_MS = 15_000;

/** A time of the week in which the door is in a mode of its own. */
interface ModePeriod {
  number: number;
  /** One bit for each day, the lowest for Monday. */
  days: number;
  from: number;
  to: number;
  active: boolean;
  mode?: number;
}

const numbers = [1, 2];

const box = find(".j-controller-mode-zones");
/** The pickers by the names of their fields. */
const pickers = new Map<string, TimePicker>();

/** Whose periods are shown. Without any the form holds defaults, which must not be saved. */
let controllerId: number | undefined;

export function startModeZones(): void {
  render(formTemplate(), box);
  InitializationTimeInput();
  box.addEventListener("change", ({ target }) => {
    const changed = target as HTMLInputElement;
    if (changed.name === "active") checkedBox(changed, changed.closest("tr") as Element);
  });
  ClearingModeZonesController();
}

function formTemplate() {
  const { activate, save, controllers, week } = LANG_FILE;
  const { mon, tue, wed, thu, fri, sat, sun } = week;
  const days = [mon, tue, wed, thu, fri, sat, sun];
  return html`
    <header class="card-header"><h2 class="card-title">${controllers.modeZones.title}</h2></header>
    <table class="j-timezones">
      <thead>
        <tr>${[activate, ...days].map((title) => html`<th>${title}</th>`)}</tr>
      </thead>
      <tbody>${numbers.map((number) => periodTemplate(number, days))}</tbody>
    </table>
    <footer class="card-footer">
      <button class="btn btn-primary j-save-zones" type="button" @click=${EditTimezonesController}>${save}</button>
    </footer>
  `;
}

function periodTemplate(number: number, days: string[]) {
  const { activate, controllers, week } = LANG_FILE;
  const box = (name: string, label: string) =>
    html`<td><input class="form-check-input" type="checkbox" name=${name} aria-label=${label} /></td>`;
  const time = (name: string, label: string, text: string) =>
    html`<input class="form-control time" name=${name} aria-label=${label} data-def-value=${text} placeholder=${text} />`;
  return html`
    <tr class="j-period-${number}">
      ${box("active", activate)} ${days.map((day, place) => box(`day[${place + 1}]`, day))}
    </tr>
    <tr class="j-period-${number}">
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
  `;
}

function InitializationTimeInput(): void {
  for (const field of box.querySelectorAll<HTMLInputElement>(".time"))
    pickers.set(field.name, new TimePicker(field));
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
  for (const number of numbers)
    showPeriod({ number, days: EVERY_DAY, from: 0, to: LAST_MINUTE, active: true });
}

/** Lets the periods be saved while they are those of the controller and it takes commands. */
export function allowSavingModeZones(isReady: boolean): void {
  switchOff(saveButton(), !isReady || controllerId === undefined);
}

function showPeriod({ number, days, from, to, active, mode = 0 }: ModePeriod): void {
  const { row, activeBox, modeSelect } = fieldsOf(number);
  activeBox.checked = active;
  showDays(row, days, active);
  modeSelect.value = String(mode);
  for (const [name, time] of Object.entries({ from, to })) {
    const picker = pickers.get(`${name}-${number}`);
    if (picker) picker.timeOfDay = time;
  }
}

function typedPeriod(number: number): ModePeriod {
  const { row, activeBox, modeSelect } = fieldsOf(number);
  const time = (name: string) => pickers.get(`${name}-${number}`)?.timeOfDay ?? 0;
  return {
    number,
    days: daysOf(row),
    from: time("from"),
    to: time("to"),
    active: activeBox.checked,
    mode: Number(modeSelect.value),
  };
}

function fieldsOf(number: number) {
  const row = find(`.j-period-${number}`, box);
  return {
    row,
    activeBox: find<HTMLInputElement>('[name="active"]', row),
    modeSelect: find<HTMLSelectElement>(`.j-period-${number} [name="mode"]`, box),
  };
}

function EditTimezonesController(): void {
  void runCommand({
    url: `controller/${controllerId}/modeZones`,
    method: "PUT",
    data: numbers.map(typedPeriod),
    button: saveButton(),
  });
}

function saveButton(): HTMLButtonElement {
  return find(".j-save-zones", box);
}
