import { html, render } from "lit-html";
import { keyed } from "lit-html/directives/keyed.js";
import type { ControllerParameters } from "../../../../src/routes/controllerSettings.ts";
import { whileBusy } from "../../../runtime/busy.ts";
import { runCommand } from "../../../runtime/command.ts";
import { find } from "../../../runtime/dom.ts";
import type { Field, Typed } from "../../../runtime/forms.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { LatestAnswer } from "../../../runtime/latest.ts";
import { QueryAjax } from "../../../runtime/requests.ts";
import {
  ClearControllerMemory,
  OpenImportControllerDataModalById,
} from "../../../widgets/controllerMemory.ts";
import { off } from "../../../widgets/off.ts";
import { orReload } from "../../../widgets/outdatedRecord.ts";
import { openings, showView } from "../page.ts";
import { controllerColumns } from "./columns.ts";
import { OpenTheDoor } from "./doors.ts";
import { controllers, RefreshController } from "./list.ts";
import {
  allowSavingModeZones,
  areModeZonesReadable,
  ClearingModeZonesController,
  changedModeZones,
  loadModeZones,
  startModeZones,
} from "./modeZones.ts";
import { type ControllerRecord, isBusy, isReady, tintOf } from "./record.ts";
import { hasFreshLockTimes, settingsFields, settingsForm, settingsOf } from "./settings.ts";

/** Reading the lock times waits for its turn on the bus. */
const OPENING_TIMEOUT_MS = 15_000;
/** Saving puts two commands into the queue, and the server gives each of them ten seconds. */
const SAVING_TIMEOUT_MS = 22_000;

/** The columns of the list that stand in the head of the card. */
const headColumns = ["status", "converterName", "serial", "controllerName", "identifier", "door"];

interface Card {
  /** False once the user has gone elsewhere. */
  isOpen: () => boolean;
  /** The record of the row from which the card was opened. */
  controller: ControllerRecord;
  /** What the settings show. */
  parameters: ControllerParameters;
  /** What the list says of the controller now. */
  now: ControllerRecord;
  isReadingLockTimes?: boolean;
  /** The names of the fields that somebody has changed. */
  changed: Set<string>;
  /** Gets the focus back. */
  opener: HTMLElement;
}

/** What a save tells of the parts that may fail while the rest is stored. */
const refusals = {
  lockTimeParams: "PUT_CONTROLLER_LOCK_TIMES_ERROR",
  modes: "PUT_CONTROLLER_MODES_ERROR",
  modeZones: "UPDATE_MODE_TIME_ZONES_ERROR",
};

const box = find(".j-controller-card");
const head = find(".j-controller-info", box);
const settings = find(".j-controller-settings", box);

/** What the list, or the server, has said of the controller. */
const reports = new LatestAnswer();

let card: Card | undefined;

export function startCard(): void {
  startModeZones(EditTimezonesController);
  controllers.onClick("j-btn-info", GetControllerInfo);
  controllers.onDraw = RefreshControllerInfo;
  settingsForm.onSubmit(EditInformationController);
  settings.addEventListener("change", ({ target }) => card?.changed.add((target as Field).name));
}

/** Opens the card of a controller. Of several that were asked for only the last one counts. */
async function GetControllerInfo(controller: ControllerRecord, opener: HTMLElement): Promise<void> {
  const isOpen = openings.open();
  ClearingModeZonesController();
  const parameters = await whileBusy(opener, () => ask(controller.id));
  if (!parameters || !isOpen()) return;
  card = { isOpen, controller, parameters, now: parameters, changed: new Set(), opener };
  box.dataset.controllerId = String(controller.id);
  draw();
  showView("card");
  if (parameters.subFlags?.hasBlockMode) void loadModeZones(controller.id, isOpen).then(draw);
  find(".j-card-back", box).focus();
}

function HideInfoController(): void {
  showView("controllers");
  card?.opener.focus();
}

/** Shows what the list, which goes on behind the card, has just learnt. */
async function RefreshControllerInfo(): Promise<void> {
  const opened = card;
  if (!opened?.isOpen()) return;
  const isNews = reports.poll();
  // Its row may have come to another page.
  const now = rowOf(opened, controllers.rows) ?? rowOf(opened, await search(opened));
  if (!now || !isNews() || !opened.isOpen()) return;
  const { parameters, changed } = opened;
  // A door switches its modes by itself, too. One that was chosen here stays.
  const told = Object.entries(now.modes).filter(([name]) => !changed.has(name));
  const modes = { ...parameters.modes, ...Object.fromEntries(told) };
  Object.assign(opened, { now, parameters: { ...parameters, modes } });
  draw();
  if (isReady(now) && !hasFreshLockTimes(parameters)) void readLockTimes(opened);
}

function rowOf(
  { controller: { id } }: Card,
  rows: readonly ControllerRecord[],
): ControllerRecord | undefined {
  return rows.find((row) => row.id === id && row.inSystem);
}

/** Lists all that the controller may be among. To ask for its settings would have them read from the door each time. */
async function search({ controller: { serial } }: Card): Promise<ControllerRecord[]> {
  const { ok, reply } = await QueryAjax<ControllerRecord[]>({
    url: `controllers?start=0&length=100&search[value]=${serial}`,
    method: "GET",
    isPoll: true,
  });
  return (ok && reply.data) || [];
}

/** The controller was out of reach when the card was opened. All else that the settings show stays. */
async function readLockTimes(opened: Card): Promise<void> {
  if (opened.isReadingLockTimes) return;
  opened.isReadingLockTimes = true;
  const fresh = await ask(opened.controller.id, true);
  opened.isReadingLockTimes = false;
  if (!fresh || !hasFreshLockTimes(fresh)) return;
  const { lockTimeParams } = fresh;
  opened.parameters = { ...opened.parameters, lockTimeParams, lockTimeParamsStale: undefined };
  draw();
}

async function ask(id: number, isPoll = false): Promise<ControllerParameters | null | undefined> {
  const { ok, reply } = await QueryAjax<ControllerParameters>({
    url: `controller/${id}/params`,
    method: "GET",
    timeout: OPENING_TIMEOUT_MS,
    isPoll,
  });
  return ok ? reply.data : undefined;
}

/** Saves all that the card shows, for it closes. */
function EditInformationController(typed: Typed<typeof settingsForm>, button: HTMLElement): void {
  if (!card || !areModeZonesReadable()) return;
  const opened = card;
  const { controller, parameters, isOpen } = opened;
  const opening = { isOpen, close: HideInfoController };
  const sent = { ...settingsOf(typed, parameters, opened.changed), modeZones: changedModeZones() };
  void runCommand<Partial<ControllerParameters>>({
    url: `controller/${controller.id}/params`,
    method: "PUT",
    data: { ...controller, ...sent, updatedAt: parameters.updatedAt },
    timeout: SAVING_TIMEOUT_MS,
    button,
    // The server stores the rest also when the controller hasn't taken its part.
    failure: ({ data }) => {
      noteSave(opened, data);
      return refusalOf(sent, data ?? {});
    },
    opening,
    refused: orReload(opening, () => reopen(opened)),
    refresh: RefreshController,
  });
}

/** The card stays open: the settings have a button of their own. */
async function EditTimezonesController(periods: object[], button: HTMLElement): Promise<void> {
  if (!card) return;
  const opened = card;
  const { controller, parameters, isOpen } = opened;
  const reply = await runCommand<Partial<ControllerParameters>>({
    url: `controller/${controller.id}/modeZones?updatedAt=${parameters.updatedAt}`,
    method: "PUT",
    data: periods,
    button,
    refused: orReload({ isOpen, close: HideInfoController }, () => reopen(opened)),
  });
  noteSave(opened, reply?.data);
}

/** What this card has saved itself doesn't make it an older one. */
function noteSave(opened: Card, saved: Partial<ControllerParameters> | null | undefined): void {
  const { updatedAt } = saved ?? {};
  if (updatedAt) opened.parameters = { ...opened.parameters, updatedAt };
}

function reopen({ controller, opener }: Card): void {
  void GetControllerInfo(controller, opener);
}

/** What was sent and doesn't come back is what wasn't taken. */
function refusalOf(sent: Record<string, unknown>, taken: Record<string, unknown>): string | undefined {
  const told = Object.entries(refusals).flatMap(([part, code]) => (sent[part] && !taken[part] ? code : []));
  return told.length > 1 ? "PUT_CONTROLLER_PARAMS_ERROR" : told[0];
}

function draw(): void {
  if (!card) return;
  const { parameters, now } = card;
  render(headTemplate(card), head);
  const template = html`
    <header class="card-header"><h2 class="card-title">${LANG_FILE.controllers.settings}</h2></header>
    <form novalidate>
      <div class="settings-lines">${settingsFields(parameters, now)}</div>
      <footer class="card-footer">
        <button
          class="btn btn-primary j-save-settings"
          type="submit"
          ${off(isBusy(now))}
        >${LANG_FILE.save}</button>
      </footer>
    </form>
  `;
  // Another opening starts with fields of its own.
  render(keyed(card.isOpen, template), settings);
  find(".j-controller-mode-zones", box).hidden = !parameters.subFlags?.hasBlockMode;
  allowSavingModeZones(isReady(now));
}

function headTemplate({ controller, now }: Card) {
  const { editControllers, back, controllers: texts } = LANG_FILE;
  const { id } = controller;
  const known = controllerColumns();
  const columns = headColumns.flatMap((name) => known.filter((column) => column.name === name));
  const openDoor = ({ target }: Event) => {
    const button = (target as Element).closest<HTMLButtonElement>(".j-btn-door");
    if (button) void OpenTheDoor(now, button);
  };
  return html`
    <header class="card-header">
      <h2 class="card-title">${editControllers} #${id}</h2>
      <button class="btn j-card-back" type="button" @click=${HideInfoController}>
        <i class="fe fe-arrow-left"></i>${back}
      </button>
      <button
        class="btn j-import"
        type="button"
        data-tip=${texts.importDataHint}
        @click=${() => OpenImportControllerDataModalById(controller, RefreshController)}
        ${off(!isReady(now))}
      >
        <i class="fe fe-download"></i>${texts.importData}
      </button>
      <button
        class="btn"
        type="button"
        data-tip=${texts.clearMemoryHint}
        @click=${({ currentTarget }: Event) =>
          ClearControllerMemory(id, currentTarget as HTMLElement, RefreshController)}
        ${off(!isReady(now))}
      >
        <i class="fe fe-trash"></i>${texts.clearMemory}
      </button>
    </header>
    <table class="table paged-table">
      <thead>
        <tr>${columns.map(({ title, class: name = "" }) => html`<th class=${name}>${title}</th>`)}</tr>
      </thead>
      <tbody @click=${openDoor}>
        <tr class=${tintOf(now)} data-id=${id}>
          ${columns.map(
            ({ title, class: name = "", cell }) =>
              html`<td class=${name} data-title=${title}>${cell(now, 0)}</td>`,
          )}
        </tr>
      </tbody>
    </table>
  `;
}
