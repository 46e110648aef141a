/*
 * Runs one form for both adding and changing accounts. Opening it remembers the opening, the id
 * and the time of the last change, and the password reader and the saving go by what is
 * remembered: with an id the account is changed, without one it is added. Answers from the server
 * can arrive after the user has left the form, so each opening is asked whether it is still open
 * before the form is touched. After saving, the table of accounts is reloaded.
 */
import type { EditedAccount, ListedAccount } from "../../../src/routes/users.ts";
import { whileBusy, whileSaving } from "../../runtime/busy.ts";
import { runCommand } from "../../runtime/command.ts";
import type { Opening } from "../../runtime/dialogs.ts";
import { find, onClick } from "../../runtime/dom.ts";
import { Form, Refusal } from "../../runtime/forms.ts";
import { LANG_FILE, LANG_IN_SYSTEM } from "../../runtime/language.ts";
import { anyText, email, filled } from "../../runtime/readers.ts";
import { getRecord } from "../../runtime/requests.ts";
import { EditorView } from "../../widgets/editorView.ts";
import { orReload } from "../../widgets/outdatedRecord.ts";
import { deletePicture, dropPicture, pictureOf, showAvatar } from "../../widgets/picture.ts";
import type { PagedTable } from "../../widgets/table.ts";
import { LinksPanel } from "./links.ts";

/**
 * Counted on the text as typed: "abc" is refused and "abcd" passes.
 */
const SHORTEST_PASSWORD = 4;
const ADMINISTRATOR = "administrator";
const LOGIN_TAKEN = "SYSTEM_USER_ADD_ERROR_ALREADY_EXIST";
/** The built-in administrator, who has neither a name nor a picture, and never another role. */
const ROOT_ID = 1;

const box = find(".j-account");

type Account = Partial<EditedAccount>;

/** The form that adds an account or changes one, with the login links of whom it shows. */
export class AccountEditor {
  readonly #view = new EditorView();
  readonly #links = new LinksPanel();
  readonly #form = new Form(box, {
    login: filled,
    "full-name": anyText,
    // The address may be left out. Blanks alone count as nothing typed.
    email: (typed) => (typed.trim() ? email(typed) : ""),
    role: filled,
    "lang-system": anyText,
    "new-password": (typed) => this.#readPassword(typed),
    "reenter-password": (typed) => this.#readPassword(typed),
  });
  readonly #picture = find(".j-avatar-row", box);
  /**
   * Unset until the form is first shown, and replaced at each showing.
   */
  #opened?: { opening: Opening } & Pick<Account, "id" | "updatedAt">;

  constructor(private readonly accounts: PagedTable<ListedAccount>) {
    // What remains after taking out the two other texts is used as the list of roles, so any
    // further text put there becomes a choice.
    const { title, choose, ...roles } = LANG_FILE.systemUser.managementUser.role;
    this.#offer("role", [
      [choose, ""],
      ...Object.entries(roles).map(([role, name]) => [name, role] as const),
    ]);
    this.#offer(
      "lang-system",
      LANG_IN_SYSTEM.map((code) => [code.toUpperCase(), code]),
    );
    // An empty account stands for a new one: it has no id.
    onClick(find(".j-add-user"), (button) => this.#show({}, this.#view.open(button)));
    accounts.onClick("j-edit", (account, button) => this.#edit(account, button));
    onClick(find(".j-back"), this.#view.close);
    onClick(find(".j-user-avatar-delete"), (button) =>
      deletePicture(this.#picture, `user/avatar/delete/${this.#opened?.id}`, button),
    );
    this.#form.onSubmit((typed, button) => {
      // The default stands in when the form yields no role. `#show` disables that field for the
      // built-in administrator.
      const { login, "full-name": fullName, email, role = ADMINISTRATOR, "lang-system": lang } = typed;
      const { "new-password": password, "reenter-password": again } = typed;
      // The repeated password is only compared and never sent. If the two differ, nothing is
      // saved.
      if (password === again) void this.#save({ login, fullName, email, role, lang, password }, button);
      else this.#form.refuse("reenter-password", LANG_FILE.message.error.PASSWORDS_NOT_MATCH);
    });
  }

  #offer(field: "role" | "lang-system", choices: (readonly [text: string, value: string])[]): void {
    this.#form.field(field).replaceChildren(...choices.map(([text, value]) => new Option(text, value)));
  }

  /** Shows nothing before the account has come, and its links. */
  async #edit({ id, role }: ListedAccount, button: HTMLElement): Promise<void> {
    // Taken before the requests, so that leaving the form while they run can be noticed
    // afterwards.
    const opening = this.#view.open(button);
    // Account and links load side by side, and the form waits for both. An administrator has no
    // links to load, and the false in that place is ignored.
    const [account] = await whileBusy(button, () =>
      Promise.all([
        getRecord<EditedAccount>(`user/${id}`),
        role !== ADMINISTRATOR && this.#links.open({ id, role, opening }),
      ]),
    );
    if (account && opening.isOpen()) this.#show(account, opening);
  }

  #show(account: Account, opening: Opening): void {
    const { id, updatedAt, login, fullName, email, role = "", lang, imgDist = null } = account;
    const { addTitle, changeTitle, btnAdd, btnEdit } = LANG_FILE.systemUser.managementUser;
    const isRoot = id === ROOT_ID;
    // Has to be set before the passwords are read, since the reader asks here whether the account
    // is stored.
    this.#opened = { opening, id, updatedAt };
    find(".j-editor-title", box).textContent = id ? changeTitle : addTitle;
    find(".j-save", box).textContent = id ? btnEdit : btnAdd;
    // A new account has no language yet and keeps the one the field already shows.
    const language = lang ?? this.#form.field("lang-system").value;
    this.#form.fill({ login, "full-name": fullName, email, role, "lang-system": language });
    // The login can be typed only for a new account.
    this.#form.field("login").readOnly = id !== undefined;
    this.#form.field("full-name").readOnly = isRoot;
    this.#form.field("role").disabled = isRoot;
    dropPicture(this.#picture);
    showAvatar(this.#picture, imgDist);
    find(".j-avatar-box", box).hidden = isRoot;
    find(".j-user-avatar-delete", box).hidden = !id;
    find(".j-password-kept", box).hidden = !id;
    // Links need a stored account that isn't an administrator, the same condition under which
    // `#edit` loads them.
    find(".j-links").hidden = !id || role === ADMINISTRATOR;
    this.#view.show();
    // Comes after the view is shown, because a hidden field can't take the focus. A stored account
    // starts at the name, since its login is fixed.
    this.#form.field(id ? "full-name" : "login").focus();
  }

  /** A stored account keeps its password when none is typed. Blanks are part of one. */
  #readPassword(typed: string): string | Refusal {
    // Looks at both fields, whichever is being read. With "abcd" typed in only one of them, the
    // other is refused as empty instead of being taken for "keep the password".
    const isTyped = (["new-password", "reenter-password"] as const).some(
      (name) => this.#form.field(name).value,
    );
    if (this.#opened?.id && !isTyped) return "";
    if (!typed) return new Refusal(LANG_FILE.field.empty);
    return typed.length < SHORTEST_PASSWORD
      ? new Refusal(LANG_FILE.message.error.PASSWORDS_MIN_LETTER_4)
      : typed;
  }

  async #save(account: object, button: HTMLElement): Promise<void> {
    if (!this.#opened) return;
    // Copied before the first wait, because another account may be opened while the picture is
    // being read.
    const { opening, id, updatedAt } = this.#opened;
    const refresh = () => this.accounts.reload();
    // Without a picture, null is sent.
    const avatarUser = (await whileSaving(button, () => pictureOf(this.#picture))) ?? null;
    await runCommand({
      url: id ? `user/${id}` : "user",
      method: id ? "PUT" : "POST",
      data: { ...account, avatarUser, updatedAt },
      button,
      opening,
      refresh,
      // A taken login is marked at its field if the form is still open. Every code, this one
      // included, then goes on to `orReload`.
      refused: (code) => {
        if (code === LOGIN_TAKEN && opening.isOpen())
          this.#form.refuse("login", LANG_FILE.message.error[LOGIN_TAKEN]);
        orReload(opening, refresh)(code);
      },
    });
  }
}
