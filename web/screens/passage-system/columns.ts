/*
 * Builds the column list of the door table, along with the cells that need no form of their own.
 * Each column ties a key and a title to a function that turns one row into a lit-html template.
 * The name and the two sides take their cells from editors.ts, because those switch between a
 * value and a form. The switch in the state column passes its changes to EditState.
 */
import { html } from "lit-html";
import { styleMap } from "lit-html/directives/style-map.js";
import { LANG_FILE } from "../../runtime/language.ts";
import { activeSwitch, nameWithHelp } from "../../widgets/cells.ts";
import type { Column } from "../../widgets/table.ts";
import { EditState, hasZone, nameCell, sideCell } from "./editors.ts";
import type { Point } from "./points.ts";
import { colourOf } from "./zones.ts";

export function pointColumns(): Column<Point>[] {
  // The titles are read at the call, so the language texts have to be loaded by then.
  const texts = LANG_FILE.passageSystem.tablePointList;
  return [
    { name: "entityName", title: texts.nameEntyti, width: 8, cell: zoneCell },
    { name: "passPointName", title: texts.name, width: 10.5, cell: nameCell },
    {
      name: "controllerName",
      title: texts.nameController,
      width: 8,
      class: "cell-name",
      cell: controllerCell,
    },
    {
      name: "serial",
      title: texts.serialController,
      width: 5.5,
      cell: ({ controller }) => `s/n: ${controller.serial}`,
    },
    { name: "state", title: texts.stateController, width: 4.5, cell: stateCell },
    {
      name: "inside",
      title: texts.inside,
      width: 12,
      isSortable: false,
      cell: (point) => sideCell(point, "inside"),
    },
    {
      name: "outside",
      title: texts.outside,
      width: 12,
      isSortable: false,
      cell: (point) => sideCell(point, "outside"),
    },
  ];
}

function zoneCell({ entity }: Point) {
  // Without a usable colour colourOf gives undefined, and styleMap then leaves `--zone` out
  // altogether.
  const colour = styleMap({ "--zone": colourOf(entity?.color) });
  return html`<span class="zone-dot" style=${colour}></span> ${nameWithHelp(entity?.name || "-", entity?.comment)}`;
}

function controllerCell({ controller: { name, desc, type } }: Point) {
  return html`
    <div class="cell-main">${nameWithHelp(name || "-", desc)}</div>
    <div>${type}</div>
  `;
}

function stateCell(point: Point) {
  const label = LANG_FILE.passageSystem.tablePointList.stateController;
  // A door that has no pass point yet counts as switched off.
  const state = point.passPoint?.state ? "ACTIVE" : "DISACTIVE";
  // The change event bubbles up to the div, so `target` is the input itself, which EditState reads
  // and puts back after a failure.
  const change = ({ target }: Event) => void EditState(point, target as HTMLInputElement);
  return html`<div @change=${change}>${activeSwitch(label, state, !hasZone(point))}</div>`;
}
