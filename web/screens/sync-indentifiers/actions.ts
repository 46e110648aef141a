/*
 * Shows in one dialog the card changes that are still pending for a controller, and deletes single
 * ones on request. Opening the dialog stores the controller's id and puts a new table in place of
 * the last one. The click listener belongs to the dialog and asks whichever table is current for
 * the row of the pressed button. Table and id are shared by the whole module, so it handles one
 * controller at a time.
 */
import { html, nothing } from "lit-html";
import { BLOCKED } from "../../../src/core/identifierClass.ts";
import type { PendingCardAction } from "../../../src/routes/controllerActions.ts";
import { runCommand } from "../../runtime/command.ts";
import { openWhile } from "../../runtime/dialogs.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE, textUnder } from "../../runtime/language.ts";
import { instantText } from "../../runtime/time.ts";
import { drowIdentifierCart } from "../../widgets/cardDisplay.ts";
import { iconButton } from "../../widgets/cells.ts";
import { type Column, PagedTable } from "../../widgets/table.ts";

const dialog = find<HTMLDialogElement>("#actions-modal");

let table: PagedTable<PendingCardAction> | undefined;
let controllerId: number;

export function startActions(): void {
  // The listener sits on the dialog because the table inside is replaced at each opening. Register
  // it once: a second one would send every deletion twice.
  dialog.addEventListener("click", ({ target }) => {
    const button = (target as Element).closest<HTMLElement>(".j-btn-delete");
    const action = button && table?.rowOf(button);
    if (action) deleteAction(action, button);
  });
}

/** Shows which changes of cards a controller hasn't got yet. */
export async function showActions(id: number): Promise<void> {
  // Set before the table opens, because the address of a deletion is built from it.
  controllerId = id;
  table?.remove();
  table = new PagedTable<PendingCardAction>(find(".j-table", dialog), {
    columns: columns(),
    key: (action) => action.id,
    order: [0, "desc"],
    hasSearch: false,
  });
  await openWhile(dialog, table.open(`controller/${id}/actions`));
}

/** The controller never gets the change. */
function deleteAction({ id }: PendingCardAction, button: HTMLElement): void {
  // Looks the table up when it is called, so a late answer reloads the table shown by then.
  const reload = () => table?.reload();
  void runCommand({
    url: `controller/${controllerId}/action/${id}`,
    method: "DELETE",
    button,
    refresh: reload,
    // The card has been taken away since the list was shown.
    refused: reload,
  });
}

function columns(): Column<PendingCardAction>[] {
  // In here `table` means the column texts and hides the module's variable of that name.
  const { table, accessType, statusFlags, identifire, actions } = LANG_FILE.syncPage.controllerActions;
  return [
    { name: "createdAt", title: table.time, cell: ({ createdAt }) => instantText(Date.parse(createdAt)) },
    {
      name: "accessType",
      title: accessType.title,
      // A revocation gets a fixed text, and its access type is never parsed.
      cell: (action) => (action.isRevocation ? accessType.revoked : accessCell(action)),
    },
    {
      name: "statusFlags",
      title: statusFlags.title,
      cell: (action) => (action.isRevocation ? nothing : flagsCell(action)),
    },
    {
      name: "identifier",
      title: identifire,
      cell: ({ identifier }) => drowIdentifierCart(identifier.number),
    },
    {
      name: "actions",
      title: actions,
      isSortable: false,
      width: 7,
      // Without it the door would open for the card ever after.
      cell: ({ isRevocation }) =>
        isRevocation ? nothing : iconButton("j-btn-delete", "trash", LANG_FILE.del),
    },
  ];
}

function accessCell({ accessType }: PendingCardAction) {
  const { access, activePeriodMask: byDay } = LANG_FILE.syncPage.controllerActions.accessType;
  // The access type arrives as JSON text. A mask that is null or absent leaves out the second
  // line, while a mask of 0 is still shown.
  const { accessTypeSource, activePeriodMask } = JSON.parse(accessType);
  return html`
    <div>${access} ${textUnder(LANG_FILE.accessMap, accessTypeSource) ?? accessTypeSource}</div>
    ${activePeriodMask == null ? nothing : html`<div>${byDay} ${activePeriodMask}</div>`}
  `;
}

function flagsCell({ statusFlags }: PendingCardAction) {
  const { blocked, delete: removal } = LANG_FILE.syncPage.controllerActions.statusFlags;
  const { yes, no } = LANG_FILE.employee;
  const flags = JSON.parse(statusFlags);
  // An absent flag prints no line at all, whereas false, 0 or null prints "no".
  const line = (title: string, flag: unknown) =>
    flag === undefined ? nothing : html`<div>${title} ${flag ? yes : no}</div>`;
  return [line(blocked, flags[BLOCKED]), line(removal, flags.delete)];
}
