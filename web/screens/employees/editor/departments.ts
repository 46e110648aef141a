/*
 * Draws the departments as a tree of switches and keeps at most one of them chosen. The chosen id
 * and the loaded list are held apart: show may set the id before the list has come, and the
 * drawing after load then ticks it. A change by the user goes through #choose, which redraws and
 * calls onChange, while show is silent.
 */
import { html, nothing, render } from "lit-html";
import type { DepartmentsByParent } from "../../../../src/routes/mangment/departmentsController.ts";
import { whileBusy } from "../../../runtime/busy.ts";
import { find, onClick } from "../../../runtime/dom.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { LatestAnswer } from "../../../runtime/latest.ts";
import { QueryAjax } from "../../../runtime/requests.ts";
import { trunc } from "../../../runtime/text.ts";
import { startArrowKeys } from "../../../widgets/arrowKeys.ts";
import { childrenOf } from "../../../widgets/trees.ts";

/** The departments of the site. An employee belongs to one of them, or to none. */
export class DepartmentChoice {
  /**
   * It may name a department that isn't listed yet. The next successful load checks it against the
   * list.
   */
  #chosen?: number;
  /** None before they have come. */
  #departments?: DepartmentsByParent;
  #hasFailed = false;
  readonly #list: HTMLElement;
  readonly #loads = new LatestAnswer();

  constructor(
    box: HTMLElement,
    private readonly onChange: () => void,
  ) {
    this.#list = find(".j-entries", box);
    startArrowKeys(this.#list, "[name=selected-department]");
    this.#list.addEventListener("change", ({ target }) => {
      const { checked, value } = target as HTMLInputElement;
      // Switching off the chosen one leaves none. Switching on another one turns the former off,
      // because the drawing compares each id with #chosen.
      this.#choose(checked ? Number(value) : undefined);
    });
    onClick(find(".j-refresh", box), (button) => whileBusy(button, () => this.load()));
  }

  get chosen(): number | undefined {
    return this.#chosen;
  }

  /** Chooses one without telling of a change. The list may still be to come. */
  show(id: number | undefined): void {
    this.#chosen = id;
    this.#draw();
  }

  /** Whether the list is here now. After a failure it stays as it was. */
  async load(): Promise<boolean> {
    // Only the newest load may change the list, but each caller still learns how its own request
    // went.
    const isNews = this.#loads.poll();
    const { ok, reply } = await QueryAjax<DepartmentsByParent>({
      url: "departments?rules=none",
      method: "GET",
    });
    if (isNews()) {
      this.#hasFailed = !ok;
      // A reply without data counts as a site without departments, and not as a list still to
      // come.
      if (ok) this.#departments = reply.data ?? {};
      // Has to come before the search for a ticked box, which looks at the drawn list. If none was
      // chosen anyway, #choose returns at once and onChange isn't called.
      this.#draw();
      // It was deleted meanwhile.
      if (ok && !this.#list.querySelector(":checked")) this.#choose(undefined);
    }
    return ok;
  }

  #choose(id: number | undefined): void {
    if (id === this.#chosen) return;
    this.show(id);
    this.onChange();
  }

  #draw(): void {
    // The topmost departments are listed under the parent 0.
    const tree = this.#listBelow(0);
    const { employee, dataTablesLanguage } = LANG_FILE;
    const { sLoadFailed, sLoadingRecords } = dataTablesLanguage;
    // The failure text needs a list that has never come. After that the earlier list stays in use.
    const empty = this.#departments
      ? employee.noDepartments
      : this.#hasFailed
        ? sLoadFailed
        : sLoadingRecords;
    render(tree === nothing ? html`<p class="choice-empty">${empty}</p>` : tree, this.#list);
  }

  /**
   * Calls itself for each department and ends at one without children. With 2 under 0 and 4 under
   * 2 the calls are for 0, 2 and 4, and the last gives nothing.
   */
  #listBelow(parentId: number): unknown {
    const departments = childrenOf(this.#departments ?? {}, parentId);
    if (!departments.length) return nothing;
    return html`
      <ul class="department-choice">
        ${departments.map(
          ({ id, name, comment }) => html`
            <li>
              <label class="form-check form-switch">
                <input
                  class="form-check-input"
                  type="checkbox"
                  role="switch"
                  name="selected-department"
                  value=${id}
                  .checked=${id === this.#chosen}
                />
                <span class="form-check-label">${trunc(name ?? "")}${comment ? ` (${trunc(comment)})` : ""}</span>
              </label>
              ${this.#listBelow(id)}
            </li>
          `,
        )}
      </ul>
    `;
  }
}
