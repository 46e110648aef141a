/*
 * Draws a box for each controller, grouped by zone, and redraws it as status replies come in.
 * Walking the zone tree fills a map of boxes keyed by controller id, and everything else works
 * from that map: drawing a status, reading or setting the checkboxes, and finding the controller
 * behind a click. The boxes have to exist before the first status is drawn, because a status with
 * an unknown id is passed over.
 */
import { html, nothing, render } from "lit-html";
import { styleMap } from "lit-html/directives/style-map.js";
import type { SyncStatus } from "../../../src/routes/controllerSynchronisation.ts";
import type { ZonesByParent } from "../../../src/routes/mangment/objectsController.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE, textUnder } from "../../runtime/language.ts";
import { hexOf } from "../../runtime/swatches.ts";
import { trunc } from "../../runtime/text.ts";
import { instantText } from "../../runtime/time.ts";
import { grantedButton, iconButton } from "../../widgets/cells.ts";
import { childrenOf } from "../../widgets/trees.ts";
import { modeText, type Stage, stages } from "./stages.ts";

/**
 * Both types are derived from the route's own, so a change in the server's data shows up here when
 * types are checked.
 */
type Zone = ReturnType<typeof childrenOf<ZonesByParent[number][number]>>[number];
type Controller = Zone["controllers"][number];

/** A controller with the box that tells how the writing of its cards goes. */
interface ControllerBox {
  controller: Controller;
  box: HTMLElement;
  /** The reply that the box shows. */
  shown?: string;
  /** The stages of the last write of all cards since the server started. */
  stages: readonly Stage[];
}

/**
 * Keeps the order in which the boxes were made, so the chosen ids come out in the order of the
 * page.
 */
const boxes = new Map<number, ControllerBox>();

/** A block for each zone that has controllers, each zone before those below it. */
export function createBoxObjects(zones: ZonesByParent): void {
  // Has to run before the size is read, since building the blocks is what fills the map.
  const drawn = blocks(zones, 0, []);
  if (boxes.size) render(drawn, find(".j-sync-zones"));
  else drawNotice(LANG_FILE.dataTablesLanguage.sEmptyTable);
}

/** Says why there are none. */
export function drawNotice(text: string): void {
  // Notice and zones are rendered into the same element, so each replaces the other.
  render(html`<p class="list-notice">${text}</p>`, find(".j-sync-zones"));
}

/**
 * Goes down the tree from parent 0 and carries the names along: a zone "Yard" below "Site" is
 * headed "Site > Yard". A zone without controllers gets no block, but its name still appears in
 * the path of those below it.
 */
function blocks(zones: ZonesByParent, parentId: number, path: readonly string[]): unknown[] {
  return childrenOf(zones, parentId).map((zone) => {
    const way = [...path, trunc(zone.name ?? "")];
    return [zone.controllers.length ? block(zone, way) : nothing, blocks(zones, zone.id, way)];
  });
}

function block({ controllers, color }: Zone, path: readonly string[]) {
  return html`
    <section class="sync-zone" style=${styleMap({ "--colour": color && hexOf(color) })}>
      <h2 class="card-title">${LANG_FILE.syncPage.object}: ${path.join(" > ")}</h2>
      <div class="sync-cards">${controllers.map(addBox)}</div>
    </section>
  `;
}

/**
 * The element is made by hand and placed into the zone's template as a whole. That lets a status
 * redraw one box without rendering its zone again.
 */
function addBox(controller: Controller): HTMLElement {
  const box = document.createElement("article");
  box.className = "card sync-card";
  // `controllerOf` reads this id back when something in the box is clicked.
  box.dataset.id = String(controller.id);
  const added = { controller, box, stages: [] };
  boxes.set(controller.id, added);
  draw(added);
  return box;
}

/** Comes several times a second, all day: only the boxes with news are drawn. */
export function drawStatusSync(statuses: readonly SyncStatus[]): void {
  for (const status of statuses) {
    const controller = boxes.get(status.id);
    // The reply is compared as text, so a change in any field that JSON carries causes a redraw,
    // and an equal reply costs no work on the page.
    const text = JSON.stringify(status);
    if (!controller || controller.shown === text) continue;
    controller.shown = text;
    const { map } = status.process.syncIdentifiers;
    // An empty list leaves the earlier stages standing. Taking it over would put every row back to
    // idle with 0/0.
    if (map.length) controller.stages = map;
    draw(controller, status);
  }
}

const statusLooks: Record<string, string> = {
  ONLINE: "is-good",
  ERROR: "is-bad",
  OFFLINE: "is-bad",
  SYNCING: "is-info",
};

function draw({ controller, box, stages: run }: ControllerBox, status?: SyncStatus): void {
  const { checkConverter, syncHistory, controllerActions } = LANG_FILE.syncPage;
  const { name, type, serial, state } = controller;
  const stateLook = state === "ACTIVE" ? "is-good" : "";
  // Until a status has come, the badge goes by the controller's stored state. A status missing
  // from the table of looks gets no colour, but its name is still shown.
  const look = status ? statusLooks[status.status] : stateLook;
  const errors = run.filter((stage) => stage.status === "ERROR");
  // Rendering again into the same box changes only the parts with values. The checkbox has a fixed
  // `checked`, so it starts ticked and a later redraw doesn't undo the user's choice.
  render(
    html`
      <div class="sync-controller">
        <h3 class="sync-name">${trunc(name || "-")}</h3>
        <label class="form-switch" data-tip=${checkConverter}>
          <input class="form-check-input j-sync-choice" type="checkbox" role="switch" aria-label=${checkConverter} checked />
        </label>
        <div class="sync-type">${type} s/n: ${serial}</div>
        <span class="badge ${look ?? ""}">${status?.status ?? state}</span>
      </div>
      ${errors.length ? html`<div class="sync-errors" role="alert">${errors.map(errorLine)}</div>` : nothing}
      ${Object.entries(stages()).map(([name, title]) =>
        stageRow(
          title,
          run.find((stage) => stage.name === name),
        ),
      )}
      <div class="sync-foot">
        ${lastSync(status)}
        ${iconButton("j-btn-history", "history", syncHistory.btn)}
        ${grantedButton("GET /controller/:id/actions", "j-btn-actions", "list", controllerActions.btn)}
      </div>
    `,
    box,
  );
}

/**
 * A missing or unknown error code still gives a line, with the plain word ERROR.
 */
function errorLine({ error }: Stage) {
  const text = textUnder(LANG_FILE.syncPage.errorCodes, error?.message) ?? "ERROR";
  return html`<div><i class="fe fe-alert"></i> ${text}</div>`;
}

const stamps: Record<string, { icon: string; look: string }> = {
  ERROR: { icon: "x", look: "is-bad" },
  IN_PROGRESS: { icon: "refresh-cw", look: "is-warning is-turning" },
  DONE: { icon: "check", look: "is-good" },
};
/**
 * Also stands in for a status that has no stamp of its own.
 */
const idle = { icon: "moon", look: "is-info" };

function stageRow(title: string, stage?: Stage) {
  // A stage that isn't in the run counts as idle and shows 0/0 and 0%.
  const { name, status = "IDLE", progress = 0, total = 0 } = stage ?? {};
  // Rounded up, so 1 of 300 already shows 1%. A stage that isn't idle and has a total of 0 had
  // nothing to do and shows 100%, which also avoids dividing by zero.
  const percent = status === "IDLE" ? 0 : total ? Math.ceil((progress / total) * 100) : 100;
  const { icon, look } = stamps[status] ?? idle;
  // With a progress of 3 and a total of 10, clearing reads "3/10" and the other stages read
  // "10/3".
  const counters = name === "clear" ? [progress, total] : [total, progress];
  return html`
    <div class="sync-stage">
      <span class="badge sync-stamp ${look}"><i class="fe fe-${icon}"></i></span>
      <span>${title}</span>
      <span class="sync-counters">${counters.join("/")}</span>
      <strong>${percent}%</strong>
      <div class="sync-bar" style="--done: ${percent}%"></div>
    </div>
  `;
}

/** Nothing is known of it before the first reply. */
function lastSync(status?: SyncStatus) {
  const { lastSync, lastSyncNever } = LANG_FILE.syncPage;
  const { time, mode = "", user } = status?.lastSync ?? {};
  // Three cases: a time is shown with its mode, a reply without a time means never, and no reply
  // yet gives a dash.
  const text = time ? `${instantText(time)} (${modeText(mode)})` : status ? lastSyncNever : "-";
  // The user is named in the tip only for a write that was started by hand.
  const tip = mode === "MANUAL" && user ? `${lastSync}: ${user}` : lastSync;
  return html`<span class="sync-last" data-tip=${tip}>${text}</span>`;
}

/** The controllers that are to be written. */
export function chosenIds(): string[] {
  // The checkboxes themselves hold the choice, so it is read afresh at each call. With none ticked
  // the list is empty.
  const chosen = [...boxes.values()].filter(({ box }) => choiceOf(box).checked);
  return chosen.map(({ controller }) => String(controller.id));
}

export function chooseAll(isChosen: boolean): void {
  for (const { box } of boxes.values()) choiceOf(box).checked = isChosen;
}

function choiceOf(box: HTMLElement): HTMLInputElement {
  return find(".j-sync-choice", box);
}

/** The controller whose box an element stands in. */
export function controllerOf(element: Element): Controller | undefined {
  const box = element.closest<HTMLElement>(".sync-card");
  // Outside a box the id becomes NaN, which no controller has, so the result is undefined.
  return boxes.get(Number(box?.dataset.id))?.controller;
}
