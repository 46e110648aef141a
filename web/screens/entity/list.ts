/*
 * Shows the access zones as a tree, where the body of a zone lists its controllers and its hours.
 * listZones configures the RecordTree with templates and returns it, so that the editor can add
 * its own click handlers and reload it. Removing a controller from a zone is handled here, by way
 * of the id that controllerRow leaves on each table row.
 */
import { html } from "lit-html";
import type { ZonesByParent } from "../../../src/routes/mangment/objectsController.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { hexOf } from "../../runtime/swatches.ts";
import { trunc } from "../../runtime/text.ts";
import { iconButton, nameWithHelp } from "../../widgets/cells.ts";
import { periodRow, periodTable } from "../../widgets/periodTable.ts";
import { RecordTree } from "../../widgets/recordTree.ts";

/**
 * ZonesByParent groups zones into lists, so the first index picks a list and the second a zone in
 * it.
 */
export type Zone = ZonesByParent[number][number];
type ZoneController = Zone["controllers"][number];

const LONGEST = 255;

/** The access zones of the site, each with the controllers at its doors and its hours. */
export function listZones(): RecordTree<Zone> {
  const { added } = LANG_FILE.objects;
  const zones = new RecordTree<Zone>(find(".j-objects-list"), {
    list: "objects",
    record: "object",
    title: (zone) =>
      html`<span class="zone-colour"></span><span data-tip=${titleOf(zone)}>${titleOf(zone)}</span>`,
    // A missing or empty colour is passed on as it is, and hexOf is called only for a real value.
    colour: ({ color }) => color && hexOf(color),
    // Zones without periods get an empty list, so the table can still be drawn. Inherited hours
    // are replaced by a note, whatever periods the zone has.
    body: ({ controllers, isPeriodInheritance, periods = [] }) => html`
      <h4>${added.objectControllers}</h4>
      ${controllers.length ? controllersTable(controllers) : html`<p>${LANG_FILE.controllers.noControllerSelected}</p>`}
      <h4>${added.objectTimeZones}</h4>
      ${
        isPeriodInheritance
          ? html`<p>${LANG_FILE.inheritedFromTheParent}</p>`
          : periodTable(periods.map((period) => periodRow(period)))
      }
    `,
    addBelow: LANG_FILE.addChildZone,
    remover: "j-btn-del-object",
  });
  // The handler is given the zone, not the controller, so the controller's id is read from the
  // table row around the button.
  zones.onClick("j-btn-del", (_zone, button) =>
    zones.remove(`object/controller/${button.closest("tr")?.dataset.id}`, button),
  );
  return zones;
}

/**
 * Name and comment are shortened separately, so a long name can't push the comment out. A zone
 * "Hall" with the comment "east" gives "Hall (east)", and without a comment just "Hall".
 */
function titleOf({ name, comment }: Zone): string {
  return trunc(name, LONGEST) + (comment ? ` (${trunc(comment, LONGEST)})` : "");
}

function controllersTable(controllers: ZoneController[]) {
  const { converter, controllers: texts, name } = LANG_FILE;
  const titles = [converter, texts.serial, name];
  return html`
    <table class="zone-controllers">
      <thead>
        <tr>${titles.map((title) => html`<th scope="col">${title}</th>`)}<td></td></tr>
      </thead>
      <tbody>${controllers.map(controllerRow)}</tbody>
    </table>
  `;
}

/**
 * A controller that has no converter leaves the first cell empty, so the columns still line up.
 */
function controllerRow({ id, name, type, serial, desc, converter }: ZoneController) {
  const bus =
    converter &&
    html`
    <div class="cell-main">#${converter.id} ${nameWithHelp(converter.name ?? "", converter.desc)}</div>
    <div>${converter.type}</div>
  `;
  return html`
    <tr data-id=${id}>
      <td>${bus}</td>
      <td>s/n: ${serial}</td>
      <td><div class="cell-main">${nameWithHelp(name ?? "-", desc)}</div><div>${type}</div></td>
      <td>${iconButton("j-btn-del", "trash", LANG_FILE.del)}</td>
    </tr>
  `;
}
