import { html, nothing } from "lit-html";
import type { ListedAccount } from "../../../src/routes/users.ts";
import { runCommand } from "../../runtime/command.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE, textUnder } from "../../runtime/language.ts";
import { trunc } from "../../runtime/text.ts";
import { instantText } from "../../runtime/time.ts";
import { iconButton } from "../../widgets/cells.ts";
import { personPhoto } from "../../widgets/person.ts";
import { REMOVED, stateTint } from "../../widgets/states.ts";
import { type Column, PagedTable } from "../../widgets/table.ts";

const LONGEST = 255;

/** Everybody who may sign in, but for who has signed in here. */
export function GetSystemUsers(): PagedTable<ListedAccount> {
  const table = new PagedTable<ListedAccount>(find(".j-list .j-table"), {
    url: "users",
    columns: columns(),
    key: ({ id }) => id,
    row: ({ id, state }) => ({ id, class: stateTint(state) }),
    refreshButton: find(".j-list .j-refresh"),
  });
  table.onClick("j-del", ({ id }, button) => DeleteSystemUser(id, button, table));
  return table;
}

function DeleteSystemUser(id: number, button: HTMLElement, table: PagedTable<ListedAccount>): void {
  void runCommand({ url: `user/${id}`, method: "DELETE", button, refresh: () => table.reload() });
}

function columns(): Column<ListedAccount>[] {
  const { login, state, email, role, lang, lastAuthorization, actions, managementUser } =
    LANG_FILE.systemUser;
  return [
    { name: "id", title: "ID", width: 3.5, class: "cell-id", cell: ({ id }) => id },
    { name: "name", title: login, class: "cell-name", cell: account },
    { name: "state", title: state, width: 8, cell: stateText },
    { name: "email", title: email, width: 11, cell: ({ email }) => trunc(email, LONGEST) },
    {
      name: "role",
      title: role,
      isSortable: false,
      width: 9,
      cell: (account) => textUnder(managementUser.role, account.role) ?? "-",
    },
    { name: "lang", title: lang, isSortable: false, width: 6, cell: ({ lang }) => lang },
    {
      name: "lastAuthorization",
      title: lastAuthorization,
      width: 8,
      cell: (account) => account.lastAuthorization && instantText(Number(account.lastAuthorization)),
    },
    { name: "name", title: actions, isSortable: false, class: "cell-actions", width: 7, cell: buttons },
  ];
}

function account({ avatar, name: { login, fullName } }: ListedAccount) {
  return html`
    <span class="person">
      ${personPhoto(avatar)}
      <span>
        <div class="cell-main">${trunc(login, LONGEST)}</div>
        <div>${trunc(fullName, LONGEST)}</div>
      </span>
    </span>
  `;
}

function stateText({ state, deletedDate }: ListedAccount): string {
  const name = textUnder(LANG_FILE.employee.stateParam, state) ?? LANG_FILE.systemUser.noParameter;
  return deletedDate ? `${name} (${instantText(Number(deletedDate))})` : name;
}

/** Nobody can bring a removed account back, or delete the built-in one. */
function buttons({ state, name: { login } }: ListedAccount) {
  if (state === REMOVED) return nothing;
  return html`
    ${iconButton("j-edit", "edit", LANG_FILE.edit)}
    ${login === "root" ? nothing : iconButton("j-del", "trash", LANG_FILE.del)}
  `;
}
