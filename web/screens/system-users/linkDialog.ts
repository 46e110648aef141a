/*
 * Draws a dialog that creates a login link for an account, with a name and the page it leads to.
 * The dialog appears at once with the default page, and the pages of the account's role are added
 * when they arrive. Submitting sends both values, and the caller's `refresh` goes along with the
 * command.
 */
import { html } from "lit-html";
import type { RoleMenu } from "../../../src/core/roleMenus.ts";
import { withSingleBlanks } from "../../../src/utils/singleBlanks.ts";
import { runCommand } from "../../runtime/command.ts";
import { openingOf } from "../../runtime/dialogs.ts";
import { Form } from "../../runtime/forms.ts";
import { LANG_FILE, textUnder } from "../../runtime/language.ts";
import { loadChoices } from "../../runtime/polls.ts";
import { anyText } from "../../runtime/readers.ts";
import { drawDialog } from "../../widgets/dialog.ts";

interface Holder {
  id: number;
  role: string;
}

/** Makes a link for an account. It works in this browser alone. */
export async function openLinkDialog({ id, role }: Holder, refresh: () => unknown): Promise<void> {
  const { modalCreateLink, authLink } = LANG_FILE.systemUser;
  const dialog = drawDialog("add-user-link-modal", {
    title: modalCreateLink.title,
    body: html`
      <div class="form-rows">
        <label>
          <span class="form-label">${authLink.tableName}</span>
          <input class="form-control" name="name-user-link" autocomplete="off" autofocus />
        </label>
        <label>
          <span class="form-label">${authLink.tableRedirectPage}</span>
          <select class="form-select" name="refresh-link">
            <option value="/index.html">${modalCreateLink.defaultPage}</option>
          </select>
        </label>
      </div>
    `,
    foot: html`<button class="btn btn-primary" type="submit">${modalCreateLink.createBtn}</button>`,
    // `form` and `opening` are declared further down. That works because this runs only on
    // submitting, when both are set.
    onSubmit: (button) => {
      const { "name-user-link": name = "", "refresh-link": redirectPage } = form.read() ?? {};
      void runCommand({
        url: "user/link/generation",
        method: "POST",
        data: { userId: id, redirectPage, name: withSingleBlanks(name) },
        button,
        opening,
        refresh,
      });
    },
  });
  const form = new Form(dialog, { "name-user-link": anyText, "refresh-link": anyText });
  dialog.showModal();
  const opening = openingOf(dialog);
  // Asks for the role's pages only as long as this opening lasts. The default page can be chosen
  // meanwhile.
  const { menu } = await loadChoices<Partial<RoleMenu>>(`user/menu/role/${role}`, {}, opening.isOpen);
  // Appends, so the default page stays first. Pages that come after closing are dropped.
  if (opening.isOpen()) form.field("refresh-link").append(...pagesOf(menu));
}

/** What the role's menu leads to. */
function pagesOf(menu: RoleMenu["menu"] = {}): HTMLOptionElement[] {
  // An entry with a submenu is replaced by what the submenu holds: `{ a: { href: "/a" }, b: { sub:
  // { c: "/c" } } }` gives choices for a and c, but none for b. An entry with neither leads to
  // "#".
  return Object.entries(menu)
    .flatMap(([key, { sub, href = "#" }]) => Object.entries(sub ?? { [key]: href }))
    .map(([key, address]) => new Option(textUnder(LANG_FILE.nav, key), address));
}
