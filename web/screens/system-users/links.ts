import { html } from "lit-html";
import type { TableReply } from "../../../src/routes/frame/list.ts";
import type { ListedLink } from "../../../src/routes/users/links.ts";
import { runCommand } from "../../runtime/command.ts";
import { copyText } from "../../runtime/copying.ts";
import type { Opening } from "../../runtime/dialogs.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { ShowMessage } from "../../runtime/messages.ts";
import { askUntil } from "../../runtime/polls.ts";
import { trunc } from "../../runtime/text.ts";
import { iconButton } from "../../widgets/cells.ts";
import { ShortTable } from "../../widgets/shortTable.ts";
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
  readonly #links = new ShortTable<ListedLink>(find(".j-links .j-link-list"), { columns: columns() });
  #holder?: Holder;

  constructor() {
    this.#links.onClick("link-key", ({ urlLink }) => CopyAuthLink(urlLink));
    this.#links.onClick("j-check-link", ({ id }, button) => CheckLink(id, button));
    this.#links.onClick("j-del-link", ({ id }, button) => this.#delete(id, button));
    find(".j-links .j-create-link").addEventListener("click", () => {
      if (this.#holder) void openLinkDialog(this.#holder, () => this.#load());
    });
  }

  /** Settles once the links are drawn, or can't be had. */
  open(holder: Holder): Promise<void> {
    this.#holder = holder;
    return this.#load();
  }

  async #load(): Promise<void> {
    if (this.#holder) await this.#links.load(this.#ask(this.#holder));
  }

  /** Without links the server answers that there is nothing, which needs no message. */
  async #ask({ id, opening }: Holder): Promise<ListedLink[] | undefined> {
    const links = await askUntil<TableReply<ListedLink>, ListedLink[]>(
      { url: `links/${id}`, method: "GET", isQuiet: true },
      ({ ok, reply }) => (reply || !opening.isOpen() ? (ok && reply.data?.data) || [] : undefined),
    );
    return opening.isOpen() ? links : undefined;
  }

  #delete(id: number, button: HTMLElement): void {
    const refresh = () => this.#load();
    void runCommand({ url: `user/link/${id}`, method: "DELETE", timeout: TIMEOUT_MS, button, refresh });
  }
}

function columns() {
  const { tableName, tableUrl, tableRedirectPage, tableOptions, check } = LANG_FILE.systemUser.authLink;
  return [
    { title: tableName, cell: ({ name }: ListedLink) => (name === null ? "-" : trunc(name)) },
    {
      title: tableUrl,
      cell: ({ urlLink }: ListedLink) => html`
        <button class="link-key" type="button" data-tip=${urlLink}>${trunc(urlLink ?? "")}</button>
      `,
    },
    { title: tableRedirectPage, cell: ({ redirectPage }: ListedLink) => redirectPage },
    {
      title: tableOptions,
      class: "cell-actions",
      width: 7,
      cell: () => html`
        ${iconButton("j-check-link", "check", check)} ${iconButton("j-del-link", "trash", LANG_FILE.del)}
      `,
    },
  ];
}

/** Tells whether the link works in this browser. */
function CheckLink(id: number, button: HTMLElement): void {
  void runCommand({ url: `link/check/${id}`, method: "GET", timeout: TIMEOUT_MS, button });
}

/** An address without a scheme is opened over plain HTTP, so only HTTPS has to be named. */
function CopyAuthLink(key: string | null): void {
  const server = location.protocol === "https:" ? location.origin : location.host;
  if (copyText(`${server}/login/${key}`)) ShowMessage("success", "LINK_COPY_SUCCESSFULL", "ok");
}
