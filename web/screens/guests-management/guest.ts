import { html } from "lit-html";
import type { ListedDepartment } from "../../../src/routes/mangment/departmentsController.ts";
import { find } from "../../runtime/dom.ts";
import { clearMarks, markField } from "../../runtime/forms.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { getList, type Reply } from "../../runtime/requests.ts";
import { type Choice, Picker } from "../../widgets/picker.ts";
import { createTreeArr, createTreeObject } from "../../widgets/trees.ts";
import { PersonPicker } from "./personPicker.ts";
import type { Holder } from "./terms.ts";

const NO_DEPARTMENT = { id: 0, text: "-" };

/** A guest who has been here before, or a new one who is entered on the spot. */
export class Guest implements Holder {
  readonly #known: PersonPicker;
  readonly #department: Picker;

  constructor(
    private readonly box: HTMLElement,
    onChange: () => void,
  ) {
    this.#known = new PersonPicker(find("#guest-list", box), "guestsActive", onChange);
    this.#department = new Picker(find("#guest-department", box), {
      options: [NO_DEPARTMENT],
      all: String(NO_DEPARTMENT.id),
      isSingle: true,
      onChange: () => this.#showFields(),
    });
    box.addEventListener("input", () => this.#showFields());
    this.#showFields();
  }

  get chosen(): object | undefined {
    if (!this.#isNew) {
      const known = this.#known.chosen;
      return known && { argument: "select-guest", ...known };
    }
    const fullName = this.#text("full-name-guest");
    return fullName
      ? {
          argument: "add-guest",
          fullName,
          documentNumber: this.#text("document-number"),
          idDepartment: this.#departmentId,
        }
      : undefined;
  }

  get arrival(): Promise<void> | undefined {
    return this.#isNew ? this.#department.arrival : this.#known.arrival;
  }

  reset(): void {
    find<HTMLInputElement>('[value="selecting-guest"]', this.box).checked = true;
    for (const name of ["full-name-guest", "document-number"]) this.#empty(name);
    this.#known.reset();
    this.#department.select([NO_DEPARTMENT.id]);
    this.#showFields();
  }

  /** The server has no message of its own for a namesake. */
  refuse(code: Reply["messageCode"]): void {
    if (code !== "GUEST_ADD_ERROR") return;
    const field = this.#field("full-name-guest");
    markField(field, LANG_FILE.guestsManagementPage.giveGuestIdentifierModal.namesake);
    field.focus();
  }

  async load(): Promise<void> {
    await Promise.all([this.#known.load(), this.#department.offer(this.#departments())]);
  }

  #empty(name: string): void {
    const field = this.#field(name);
    field.value = "";
    clearMarks(field);
  }

  get #isNew(): boolean {
    return find<HTMLInputElement>('[value="adding-guest"]', this.box).checked;
  }

  #showFields(): void {
    this.#offer(".j-known-guest", !this.#isNew);
    this.#offer(".j-new-guest", this.#isNew);
    find(".j-no-access", this.box).hidden = this.#departmentId !== NO_DEPARTMENT.id;
  }

  /** What was typed into fields that are hidden now has no part in the form. */
  #offer(selector: string, isOffered: boolean): void {
    const fields = find<HTMLFieldSetElement>(selector, this.box);
    fields.hidden = !isOffered;
    fields.disabled = !isOffered;
  }

  get #departmentId(): number {
    return Number(this.#department.value[0]);
  }

  /** A single blank stays what it is: the server knows names by it that older versions have stored. */
  #text(name: string): string {
    return this.#field(name)
      .value.trim()
      .replaceAll(/\s{2,}/g, " ");
  }

  #field(name: string): HTMLInputElement {
    return find(`[name="${name}"]`, this.box);
  }

  async #departments(): Promise<Choice[] | undefined> {
    const departments = await getList<ListedDepartment>("departments/list?rules=none");
    if (!departments) return undefined;
    const options = createTreeArr(0, 0, createTreeObject(departments)).map(({ id, breadcrumb }) => ({
      id,
      text: breadcrumb.slice("->".length),
    }));
    return [NO_DEPARTMENT, ...options];
  }
}

export function guestFields() {
  const texts = LANG_FILE.guestsManagementPage.giveGuestIdentifierModal;
  const mode = (value: string, text: string, isFirst = false) => html`
    <label class="form-check form-check-inline">
      <input class="form-check-input" type="radio" name="now-guest-modal" value=${value} ?checked=${isFirst} />
      <span class="form-check-label">${text}</span>
    </label>
  `;
  return html`
    <div>
      ${mode("selecting-guest", texts.buttonSelectingGuest, true)}
      ${mode("adding-guest", texts.buttonAddingGuest)}
    </div>
    <fieldset class="j-known-guest">
      <label class="form-label required" for="guest-list">${texts.guestSelect}</label>
      <select id="guest-list"></select>
    </fieldset>
    <fieldset class="form-rows j-new-guest">
      <label>
        <span class="form-label required">${texts.fullNameInput}</span>
        <input class="form-control" name="full-name-guest" autocomplete="off" />
      </label>
      <label>
        <span class="form-label">${texts.documentNumber}</span>
        <input class="form-control" name="document-number" autocomplete="off" />
      </label>
      <div>
        <label class="form-label" for="guest-department">${texts.departments}</label>
        <select id="guest-department"></select>
        <small class="field-problem j-no-access" role="status">${texts.noAccess}</small>
      </div>
    </fieldset>
  `;
}
