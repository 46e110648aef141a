/*
 * Describes the columns of the card table, from the owner to the row's buttons. What a cell shows
 * depends mostly on the card's active state: below REMOVED it's a switch, otherwise a text, and
 * REMOVED also swaps the set of buttons. The buttons and the switch do nothing by themselves; the
 * list that uses these columns attaches handlers by class.
 */
import { html } from "lit-html";
import type { ListedCard } from "../../../src/routes/mangment/identifiersController.ts";
import { LANG_FILE, textUnder } from "../../runtime/language.ts";
import { mayCall } from "../../runtime/menu.ts";
import { cardColumns } from "../../widgets/cardColumns.ts";
import { activeSwitch, grantedButton, iconButton } from "../../widgets/cells.ts";
import { REMOVED } from "../../widgets/states.ts";
import type { Column } from "../../widgets/table.ts";

export function identifierColumns(): Column<ListedCard>[] {
  const { identifiersManagement, identifierModal } = LANG_FILE;
  const { type, states, isGuest, yes, no, actions } = identifiersManagement;
  const { owner, number, validFrom, validTo } = cardColumns(identifiersManagement);
  // Asked once for the whole table, not per row. Without this right the switch is still drawn, so
  // that the state can be read, but the last argument is true.
  const canSwitch = mayCall("PUT /identifier/:id/active");
  return [
    owner,
    number,
    { name: "modeType", title: type, width: 6.5, cell: ({ modeType }) => modeText(modeType) },
    {
      name: "active",
      title: states,
      width: 6.5,
      // With 0 the switch gets "DISABLED", with 1 "ACTIVE". Number(null) is 0, so null would be
      // drawn as switched off, while undefined becomes NaN, fails the comparison and ends as a
      // text.
      cell: ({ active }) =>
        Number(active) < REMOVED
          ? activeSwitch(identifierModal.enabled, active ? "ACTIVE" : "DISABLED", !canSwitch)
          : (textUnder(LANG_FILE.stateParam, active) ?? identifiersManagement.noParameter),
    },
    { name: "isGuest", title: isGuest, width: 6, cell: (card) => (card.isGuest ? yes : no) },
    validFrom,
    validTo,
    {
      name: "actions",
      data: "active",
      title: actions,
      isSortable: false,
      class: "cell-actions",
      width: 10,
      cell: buttons,
    },
  ];
}

/** A type that the dictionary lacks goes by its own name. Lent guest cards have the type 0, which doors take for an ordinary one. */
function modeText(modeType: ListedCard["modeType"]): string {
  // The 0 has to be caught first, or the next line would show it as "0". There null and undefined
  // become "-", and a number such as 5 becomes "5". Strings are looked up in lower case, so an
  // unknown "ABC" is shown as "abc".
  if (modeType === 0) return LANG_FILE.identifierModal.modeType.normal;
  if (typeof modeType !== "string") return String(modeType ?? "-");
  const name = modeType.toLowerCase();
  return textUnder(LANG_FILE.identifierModal.modeType, name) ?? name;
}

function buttons({ active }: ListedCard) {
  const { optionsBtn, edit, del, identifiersManagement } = LANG_FILE;
  const history = grantedButton(
    "GET /identifier/history/:id",
    "j-history",
    "history",
    optionsBtn.historyController,
  );
  // Both sets have a trash button with the same text, so the class alone tells them apart:
  // j-btn-del on a card in use, j-btn-full-delete on one that is already removed.
  return active === REMOVED
    ? html`
        ${history}
        ${grantedButton("PUT /identifier/restore/:id", "j-btn-restore", "restore", identifiersManagement.restoreBtn)}
        ${grantedButton("DELETE /identifier/delete/:id", "j-btn-full-delete", "trash", del)}
      `
    : html`${history} ${iconButton("j-btn-edit", "edit", edit)} ${iconButton("j-btn-del", "trash", del)}`;
}
