/*
 * Describes the columns of the table of people: their order, titles, widths and cells.
 * personColumns hands out the descriptions, and a cell function then gets one person and returns a
 * text or a template, without keeping any state. The class names of the buttons in the last column
 * link them to the code that acts on them: the editor, for one, listens for j-btn-edit.
 */
import { html, nothing } from "lit-html";
import { styleMap } from "lit-html/directives/style-map.js";
import type { ListedPerson } from "../../../src/routes/mangment/workersController.ts";
import { LANG_FILE, textUnder } from "../../runtime/language.ts";
import { hexOf } from "../../runtime/swatches.ts";
import { trunc } from "../../runtime/text.ts";
import { doorTimeText } from "../../runtime/time.ts";
import { grantedButton, iconButton } from "../../widgets/cells.ts";
import { personPhoto } from "../../widgets/person.ts";
import { REMOVED } from "../../widgets/states.ts";
import type { Column } from "../../widgets/table.ts";

/** A person, and the direction in which the doors have seen them pass last. It's missing when that is too long ago. */
export type ShownPerson = ListedPerson & { seen?: string };

/**
 * Goes with the full name only. The other cells leave the length to trunc.
 */
const NAME_LENGTH = 255;

/**
 * A direction that isn't listed here, an empty one included, finds nothing, and the cells then
 * leave out the dot or the icon.
 */
const directions: Record<string, { icon: string; dot: string }> = {
  INSIDE: { icon: "log-in", dot: "is-inside" },
  OUTSIDE: { icon: "log-out", dot: "is-outside" },
};

/**
 * The titles are read from LANG_FILE at the call, so the language has to be there before it.
 */
export function personColumns(): Column<ShownPerson>[] {
  const { employee } = LANG_FILE;
  return [
    { name: "fullName", title: employee.name, width: 10.5, cell: name },
    {
      name: "state",
      title: employee.state,
      width: 6.5,
      // A state without a text of its own shows noParameter and not an empty cell.
      cell: ({ state }) => textUnder(employee.stateParam, state) ?? employee.noParameter,
    },
    { name: "location", title: employee.employeeLocation, isSortable: false, width: 8.5, cell: location },
    {
      name: "personalNumber",
      title: employee.number,
      width: 5.25,
      cell: ({ personalNumber }) => trunc(personalNumber ?? ""),
    },
    {
      name: "departments",
      title: employee.departments,
      isSortable: false,
      width: 7.25,
      // No departments give an empty text, and two give one like "Office, Store".
      cell: ({ departments }) => departments.map((department) => trunc(department ?? "")).join(", "),
    },
    {
      name: "position",
      title: employee.position,
      width: 6.75,
      cell: ({ position }) => trunc(position ?? ""),
    },
    {
      name: "identifiersInfo",
      title: employee.cards,
      isSortable: false,
      width: 4.5,
      // With a qtyIdentifier of 3 and a qtyActiveIdentifier of 2 the cell reads "3 / 2".
      cell: ({ identifiersInfo: { qtyIdentifier, qtyActiveIdentifier } }) =>
        `${qtyIdentifier} / ${qtyActiveIdentifier}`,
    },
    {
      name: "actions",
      title: employee.actions,
      isSortable: false,
      class: "cell-actions",
      width: 11.75,
      cell: buttons,
    },
  ];
}

/**
 * Without seen the default "" matches no direction, so the photo gets no dot.
 */
function name({ fullName, isGuest, seen = "", avatarAnddirection }: ShownPerson) {
  return html`
    <span class="person">
      <span class="seen-person ${directions[seen]?.dot ?? ""}">${personPhoto(avatarAnddirection.imgDist)}</span>
      <span>
        <span class="cell-main">${trunc(fullName ?? "", NAME_LENGTH)}</span>
        ${isGuest ? html`<small class="guest-mark">${LANG_FILE.employee.guest}</small>` : nothing}
      </span>
    </span>
  `;
}

/** Who asks in a fire who is inside reads the words: an icon alone is easily missed. */
function location({ location: { direction, entityName, entityColor, time } }: ShownPerson) {
  // The cell stays blank only when both the name and the time are missing. One of them is enough
  // to draw it.
  if (!entityName && time === "") return "";
  const icon = directions[direction]?.icon;
  // For OUTSIDE and a zone named Hall the line reads leftZone, a space and "Hall". Without a name
  // the words would refer to nothing, so they are dropped.
  const left = direction === "OUTSIDE" && entityName ? `${LANG_FILE.employee.leftZone} ` : "";
  // An undefined value makes styleMap leave out --zone, and hexOf isn't called without a colour.
  return html`
    <div class="zone-name" style=${styleMap({ "--zone": entityColor ? hexOf(entityColor) : undefined })}>
      ${icon ? html`<i class="fe fe-${icon}"></i>` : nothing} ${left}${trunc(entityName)}
    </div>
    <div>${time === "" ? "" : doorTimeText(Number(time))}</div>
  `;
}

/**
 * A removed person can be restored, but not edited or deleted. Both histories are offered either
 * way. The edit button names no route, unlike its neighbours: the editor opens regardless and
 * hides its own save button when changing isn't allowed.
 */
function buttons({ state }: ShownPerson) {
  const { historyMoving, historyUpdate, restore, edit, del } = LANG_FILE.employee.btn;
  return html`
    ${grantedButton("GET /employee/movements/:id", "j-history-moving", "map", historyMoving)}
    ${grantedButton("GET /employee/history/:id", "j-history-update", "history", historyUpdate)}
    ${
      state === REMOVED
        ? grantedButton("PUT /employee/restore/:id", "j-btn-restore", "restore", restore)
        : html`
            ${iconButton("j-btn-edit", "edit", edit)}
            ${grantedButton("DELETE /worker/:id", "j-btn-del", "trash", del)}
          `
    }
  `;
}
