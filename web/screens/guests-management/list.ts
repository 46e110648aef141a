/*
 * Builds the table of guest cards out of a filter, a set of columns and the buttons of each row.
 * GetIdentifiers hands all of it to filteredTable and returns the table, while the cells are
 * worked out from a ListedCard when a row is drawn. Nothing here answers a click: the buttons
 * carry classes such as j-pick-up-identifier-btn, to which handlers can be attached.
 */
import { html, nothing } from "lit-html";
import type { ListedCard } from "../../../src/routes/mangment/identifiersController.ts";
import { LANG_FILE, textUnder } from "../../runtime/language.ts";
import { cardColumns, cardRow } from "../../widgets/cardColumns.ts";
import { grantedButton, iconButton } from "../../widgets/cells.ts";
import { filteredTable } from "../../widgets/filteredTable.ts";
import { REMOVED } from "../../widgets/states.ts";
import type { Column, PagedTable } from "../../widgets/table.ts";

/** The cards that the site keeps for its guests. */
export function GetIdentifiers(): PagedTable<ListedCard> {
  // The texts are read when the function is called, so LANG_FILE must be filled by then.
  const { title, all, withOwner, withoutOwner } = LANG_FILE.identifiersManagement.filter;
  const choices = {
    guests: all,
    "identifiers-guests-with-owner": withOwner,
    "identifiers-guests-without-owner": withoutOwner,
  };
  // The 0 in the order counts within the array from columns(), where owner stands first. Putting
  // another column before it would change what the table is sorted by.
  return filteredTable<ListedCard>(
    "identifiers/filter",
    { title, name: "filter-identifiers", choices },
    { id: "identifiers-table", columns: columns(), key: ({ id }) => id, row: cardRow, order: [0, "desc"] },
  );
}

function columns(): Column<ListedCard>[] {
  const { table } = LANG_FILE.guestsManagementPage;
  const { owner, number, validFrom, validTo } = cardColumns(table);
  const { noParameter } = LANG_FILE.identifiersManagement;
  return [
    owner,
    number,
    {
      name: "active",
      title: table.states,
      width: 7,
      // A state for which stateParam has no text shows noParameter instead of an empty cell.
      cell: ({ active }) => textUnder(LANG_FILE.stateParam, active) ?? noParameter,
    },
    validFrom,
    validTo,
    {
      name: "actions",
      title: table.actions,
      isSortable: false,
      class: "cell-actions",
      width: 8,
      cell: buttons,
    },
  ];
}

/** A card that somebody has can only be prolonged or taken back. */
function buttons({ active, employeeFullName }: ListedCard) {
  // The order of the checks matters: a removed card gets no buttons, even if it still names a
  // holder. After that, a null and an empty employeeFullName both count as nobody having the card.
  const { giveEmployee, giveGuest, editTime, pickUp } = LANG_FILE.guestsManagementPage.table.button;
  if (active === REMOVED) return nothing;
  return employeeFullName
    ? html`
        ${iconButton("j-edit-data-identifier", "clock", editTime)}
        ${iconButton("j-pick-up-identifier-btn", "return", pickUp)}
      `
    : html`
        ${grantedButton("POST /employee/identifier", "j-give-employee-identifier-btn", "users", giveEmployee)}
        ${iconButton("j-give-guest-identifier-btn", "user-plus", giveGuest)}
      `;
}
