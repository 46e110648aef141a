import { html, render } from "lit-html";
import { switchOff } from "../../runtime/busy.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { iconButton } from "../../widgets/cells.ts";
import { MemberList } from "./memberList.ts";

const LEAST_SEARCHED = 3;

interface MemberIds {
  /** The ids of those who belong to no department. */
  allEmpIds: number[];
  departmentEmpIds: number[];
}

/** Who may join a department, on the left, and who belongs to it. */
export class Members {
  readonly #free: MemberList;
  readonly #selected: MemberList;
  #departmentId = 0;

  constructor(private readonly box: HTMLElement) {
    const { box1, box2, notDepartment } = LANG_FILE.departments.added.employees;
    render(template(), box);
    const search = () => this.#field.value.trim();
    this.#free = new MemberList(find("[data-type-box=free]", box), {
      title: box1.title,
      search,
      placeOf: ({ department }) => {
        const isElsewhere = department !== undefined && department.id !== this.#departmentId;
        return { name: isElsewhere ? (department.name ?? "") : notDepartment, isElsewhere };
      },
      onMove: (id) => this.#move(id, this.#free, this.#selected),
    });
    this.#selected = new MemberList(find("[data-type-box=selected]", box), {
      title: box2.title,
      search,
      onMove: (id) => this.#move(id, this.#selected, this.#free),
    });
    this.#listen();
    this.#offer();
  }

  /** Who has to come into the department, and who has to leave it, for the lists to be true. */
  get changes() {
    return { forAssigneeEmp: this.#selected.arrivals, forUnassignee: this.#free.arrivals };
  }

  async load(departmentId: number, isOpen: () => boolean): Promise<void> {
    const { sLoadingRecords, sLoadFailed } = LANG_FILE.dataTablesLanguage;
    const wait = (notice: string) => {
      for (const list of [this.#free, this.#selected]) list.wait(notice);
    };
    wait(sLoadingRecords);
    this.#departmentId = departmentId;
    const { ok, reply } = await QueryAjax<MemberIds>({
      url: `department/${departmentId}/get/employees`,
      method: "GET",
    });
    if (!isOpen()) return;
    if (!ok) {
      wait(sLoadFailed);
      return;
    }
    this.#free.reset(reply.data?.allEmpIds);
    this.#selected.reset(reply.data?.departmentEmpIds);
    this.#turnBoth();
  }

  get #field(): HTMLInputElement {
    return find("[name=search-employee]", this.box);
  }

  #listen(): void {
    const search = () => {
      if (this.#field.value.trim().length >= LEAST_SEARCHED) this.#turnBoth(0);
    };
    const on = (selector: string, handle: () => void) =>
      find(selector, this.box).addEventListener("click", handle);
    this.#field.addEventListener("input", () => {
      this.#offer();
      if (!this.#field.value.trim()) this.#turnBoth(0);
    });
    this.#field.addEventListener("keydown", (event) => {
      // Without a text it leads to the next step.
      if (event.key !== "Enter" || !this.#field.value.trim()) return;
      event.preventDefault();
      search();
    });
    on(".j-search-employee", search);
    on(".j-clear-search-employee", () => {
      this.#field.value = "";
      this.#offer();
      this.#turnBoth(0);
    });
    on("[name=merge-right]", () => this.#moveAll(this.#free, this.#selected));
    on("[name=merge-left]", () => this.#moveAll(this.#selected, this.#free));
  }

  /** While a text stands in the field, nobody sees who else would move with all of them. */
  #offer(): void {
    const isSearching = this.#field.value.trim() !== "";
    const turnOff = (selector: string, isOff: boolean) => switchOff(find(selector, this.box), isOff);
    turnOff(".j-search-employee", !isSearching);
    turnOff("[name=merge-right]", isSearching);
    turnOff("[name=merge-left]", isSearching);
  }

  #move(id: number, from: MemberList, to: MemberList): void {
    from.remove(id);
    to.add([id]);
    this.#turnBoth();
  }

  #moveAll(from: MemberList, to: MemberList): void {
    to.add(from.ids);
    from.ids = [];
    this.#turnBoth();
  }

  /** Asks for the pages that are shown, or for another one in both lists. */
  #turnBoth(page?: number): void {
    for (const list of [this.#free, this.#selected]) void list.turnTo(page);
  }
}

function template() {
  const { search, clearSearchBtn, box1, box2, allIn, allOut } = LANG_FILE.departments.added.employees;
  const mover = (name: string, label: string, icon: string) => html`
    <button class="btn btn-icon" type="button" name=${name} aria-label=${label} data-tip>
      <i class="fe fe-${icon}"></i>
    </button>
  `;
  return html`
    <label class="form-label" for="search-employee">${search.lable}</label>
    <div class="member-search">
      <input class="form-control" id="search-employee" name="search-employee" placeholder=${search.input} autocomplete="off" />
      ${iconButton("j-search-employee", "search", search.btn)}
      ${iconButton("j-clear-search-employee", "x", clearSearchBtn)}
    </div>
    <div class="member-lists">
      <section class="member-list" data-type-box="free" aria-label=${box1.title}></section>
      <div class="member-movers">
        ${mover("merge-right", allIn, "chevrons-right")} ${mover("merge-left", allOut, "chevrons-left")}
      </div>
      <section class="member-list" data-type-box="selected" aria-label=${box2.title}></section>
    </div>
  `;
}
