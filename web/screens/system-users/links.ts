import { html, nothing, render } from "lit-html";
import type { TableReply } from "../../../src/routes/frame/list.ts";
import type { ListedLink } from "../../../src/routes/users/links.ts";
import { runCommand } from "../../runtime/command.ts";
import { copyText } from "../../runtime/copying.ts";
import type { Opening } from "../../runtime/dialogs.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { ShowMessage } from "../../runtime/messages.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { trunc } from "../../runtime/text.ts";
import { iconButton } from "../../widgets/cells.ts";
import { openLinkDialog } from "./linkDialog.ts";

const TIMEOUT_MS = 5000;

/** Whose links are shown, and for how long. */
interface Holder {
  id: number;
  role: string;
  opening: Opening;
}

/** The links by which one account signs in without a password. */
export class LinksPanel {
  readonly #list = find(".j-links .j-link-list");
  #holder?: Holder;

  constructor() {
    find(".j-links .j-create-link").addEventListener("click", () => {
      if (this.#holder) openLinkDialog(this.#holder, () => this.#load());
    });
  }

  /** Settles once the links are drawn, or can't be had. */
  open(holder: Holder): Promise<void> {
    this.#holder = holder;
    return this.#load();
  }

  /** Without links the server answers that there is nothing, which needs no message. */
  async #load(): Promise<void> {
    const holder = this.#holder;
    const { ok, reply } = await QueryAjax<TableReply<ListedLink>>({
      url: `links/${holder?.id}`,
      method: "GET",
      isQuiet: true,
    });
    if (holder?.opening.isOpen()) this.#draw((ok && reply.data?.data) || []);
  }

  #draw(links: readonly ListedLink[]): void {
    const { tableName, tableUrl, tableRedirectPage, tableOptions } = LANG_FILE.systemUser.authLink;
    const titles = [tableName, tableUrl, tableRedirectPage, tableOptions];
    render(
      links.length
        ? html`
            <table class="table paged-table">
              <thead><tr>${titles.map((title) => html`<th>${title}</th>`)}</tr></thead>
              <tbody>${links.map((link) => this.#row(link))}</tbody>
            </table>
          `
        : nothing,
      this.#list,
    );
  }

  #row({ id, name, urlLink, redirectPage }: ListedLink) {
    const { tableName, tableUrl, tableRedirectPage, tableOptions, check } = LANG_FILE.systemUser.authLink;
    const key = urlLink ?? "";
    return html`
      <tr data-id=${id}>
        <td data-title=${tableName}>${name === null ? "-" : trunc(name)}</td>
        <td data-title=${tableUrl}>
          <button class="link-key" type="button" data-tip=${key} @click=${() => CopyAuthLink(key)}>
            ${trunc(key)}
          </button>
        </td>
        <td data-title=${tableRedirectPage}>${redirectPage}</td>
        <td class="cell-actions" data-title=${tableOptions} @click=${({ target }: Event) => this.#act(id, target as Element)}>
          ${iconButton("j-check-link", "check", check)}
          ${iconButton("j-del-link", "trash", LANG_FILE.del)}
        </td>
      </tr>
    `;
  }

  #act(id: number, clicked: Element): void {
    const button = clicked.closest("button");
    if (button?.matches(".j-check-link")) CheckLink(id, button);
    if (button?.matches(".j-del-link")) DeleteLink(id, button, () => this.#load());
  }
}

/** Tells whether the link works in this browser. */
function CheckLink(id: number, button: HTMLElement): void {
  void runCommand({ url: `link/check/${id}`, method: "GET", timeout: TIMEOUT_MS, button });
}

function DeleteLink(id: number, button: HTMLElement, refresh: () => unknown): void {
  void runCommand({ url: `user/link/${id}`, method: "DELETE", timeout: TIMEOUT_MS, button, refresh });
}

function CopyAuthLink(key: string): void {
  if (copyText(`${location.host}/login/${key}`)) ShowMessage("success", "LINK_COPY_SUCCESSFULL", "ok");
}
