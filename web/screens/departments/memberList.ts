import { html, nothing, render } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import type { PickedPeople } from "../../../src/routes/mangment/departmentsController.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE, LANG_SYSTEM } from "../../runtime/language.ts";
import { LatestAnswer } from "../../runtime/latest.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { startArrowKeys } from "../../widgets/arrowKeys.ts";
import { off } from "../../widgets/off.ts";
import { person } from "../../widgets/person.ts";

type Picked = PickedPeople["records"][number];

interface ListSettings {
  title: string;
  /** What is searched for, if anything. */
  search: () => string;
  /** Names the department of somebody. Another one than this can't be left from here. */
  placeOf?: (picked: Picked) => { name: string; isElsewhere: boolean };
  onMove: (id: number) => void;
}

const DEPARTMENT_EMPLOYEES_PAGE_SIZE = 10;

/** One of the two lists between which people move. The page knows their ids, and asks for those that it shows. */
export class MemberList {
  ids: readonly number[] = [];
  #loadedIds = new Set<number>();
  #page = 0;
  /** How many the search has found. */
  #found = 0;
  #shown: readonly Picked[] = [];
  /** Stands in the place of people who haven't come. */
  #notice = "";
  readonly #answers = new LatestAnswer();

  constructor(
    private readonly box: HTMLElement,
    private readonly settings: ListSettings,
  ) {
    this.#draw();
    startArrowKeys(this.#list, "button");
  }

  /** Who wasn't here when the list was loaded. */
  get arrivals(): number[] {
    return this.ids.filter((id) => !this.#loadedIds.has(id));
  }

  /** Shows a notice until it's known who is in the list. */
  wait(notice: string): void {
    this.reset();
    this.#notice = notice;
    this.#draw();
  }

  /** Starts anew. Answers that are still on their way are dropped. */
  reset(ids: readonly number[] = []): void {
    this.#answers.end();
    this.ids = ids;
    this.#loadedIds = new Set(ids);
    this.#show(0, []);
  }

  add(ids: readonly number[]): void {
    this.ids = [...new Set([...this.ids, ...ids])];
  }

  remove(id: number): void {
    this.ids = this.ids.filter((other) => other !== id);
    this.#show(
      this.#page,
      this.#shown.filter((picked) => picked.id !== id),
      this.#found - 1,
    );
  }

  /** Asks for a page, or for the shown one again. */
  async turnTo(page = this.#page): Promise<void> {
    const isWanted = this.#answers.open();
    if (!this.ids.length) {
      this.#show(0, []);
      return;
    }
    const { sLoadingRecords, sLoadFailed } = LANG_FILE.dataTablesLanguage;
    this.#notice = sLoadingRecords;
    this.#draw();
    const { ok, reply } = await QueryAjax<PickedPeople>({
      url: "department/get/employees",
      method: "POST",
      data: {
        selectedEmployees: this.ids,
        whereLike: this.settings.search(),
        limit: DEPARTMENT_EMPLOYEES_PAGE_SIZE,
        offset: page * DEPARTMENT_EMPLOYEES_PAGE_SIZE,
      },
    });
    if (!isWanted()) return;
    const { records = [], recordsQty = 0 } = (ok && reply.data) || {};
    // The last ones of the page have moved away.
    if (ok && !records.length && page > 0) await this.turnTo(page - 1);
    else this.#show(page, records, recordsQty, ok ? "" : sLoadFailed);
  }

  get #list(): HTMLElement {
    return find(".j-employees", this.box);
  }

  #show(page: number, shown: readonly Picked[], found = 0, notice = ""): void {
    this.#page = page;
    this.#shown = shown;
    this.#found = found;
    this.#notice = notice;
    this.#draw();
  }

  #draw(): void {
    const { count } = LANG_FILE.departments.added.employees;
    const focused = this.box.querySelector<HTMLElement>(".j-employees :focus, .j-employees:focus");
    const place = [...this.box.querySelectorAll(".j-employees button")].indexOf(focused as Element);
    const number = (value: number) => value.toLocaleString(LANG_SYSTEM);
    const all = number(this.ids.length);
    render(
      html`
        <header class="member-head">
          <h3 class="card-title">${this.settings.title}</h3>
          <span class="badge j-employees-count" aria-label=${count} data-tip ?hidden=${!this.ids.length && this.#notice}>
            ${this.settings.search() ? `${number(this.#found)} / ${all}` : all}
          </span>
        </header>
        <ul class="members j-employees" tabindex="-1">
          ${repeat(
            this.#shown,
            ({ id }) => id,
            (picked) => this.#entry(picked),
          )}
          ${this.#notice && !this.#shown.length ? html`<li class="members-notice">${this.#notice}</li>` : nothing}
        </ul>
        <footer class="member-pager">${this.#pager(number)}</footer>
      `,
      this.box,
    );
    if (focused) this.#keepFocus(focused, place);
  }

  /**
   * It stays with a person who was given another place. Of whoever has moved away the next one gets it, so that Enter
   * moves one after another.
   */
  #keepFocus(focused: HTMLElement, place: number): void {
    const entries = [...this.#list.querySelectorAll("button")];
    const next = entries[Math.min(Math.max(place, 0), entries.length - 1)] ?? this.#list;
    const kept = place >= 0 && focused.isConnected ? focused : next;
    if (kept !== document.activeElement) kept.focus();
  }

  #entry(picked: Picked) {
    const { name, isElsewhere } = this.settings.placeOf?.(picked) ?? {};
    // The second click of a double click would move whoever has come into that place.
    return html`
      <li>
        <button
          class="member ${isElsewhere ? "is-elsewhere" : ""}"
          type="button"
          data-deletes
          aria-disabled=${isElsewhere ? "true" : nothing}
          @click=${() => this.settings.onMove(picked.id)}
        >
          ${person(picked.fullName, picked.imgDist)}
          ${name ? html`<span class="badge ${isElsewhere ? "is-info" : ""}">${name}</span>` : nothing}
        </button>
      </li>
    `;
  }

  #pager(number: (value: number) => string) {
    const { first, prev, next, last } = LANG_FILE.departments.added.employees.pager;
    const end = Math.max(1, Math.ceil(this.#found / DEPARTMENT_EMPLOYEES_PAGE_SIZE)) - 1;
    const turner = (name: string, label: string, icon: string, page: number) => html`
      <button
        class="btn btn-icon j-employees-pager"
        type="button"
        data-page=${name}
        aria-label=${label}
        data-tip
        @click=${() => this.turnTo(Math.min(Math.max(page, 0), end))}
        ${off(page < 0 || page > end || page === this.#page)}
      >
        <i class="fe fe-${icon}"></i>
      </button>
    `;
    return html`
      ${turner("first", first, "chevrons-left", 0)} ${turner("prev", prev, "chevron-left", this.#page - 1)}
      <span class="j-employees-page">${number(this.#page + 1)} / ${number(end + 1)}</span>
      ${turner("next", next, "chevron-right", this.#page + 1)} ${turner("last", last, "chevrons-right", end)}
    `;
  }
}
