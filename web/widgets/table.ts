import { html, nothing, render } from "lit-html";
import { guard } from "lit-html/directives/guard.js";
import { repeat } from "lit-html/directives/repeat.js";
import { styleMap } from "lit-html/directives/style-map.js";
import "./pager.css";
import "./table.css";
import { takeFocus, whileBusy } from "../runtime/busy.ts";
import { LANG_FILE } from "../runtime/language.ts";
import { LatestAnswer } from "../runtime/latest.ts";
import { ShowMessage } from "../runtime/messages.ts";
import { QueryAjax, type RequestResult } from "../runtime/requests.ts";
import { withNumbers } from "../runtime/text.ts";
import { off } from "./off.ts";
import { onRowClick } from "./rowClicks.ts";
import { keepPlaces, type Place } from "./tablePlaces.ts";
import {
  keepUnchanged,
  lastStart,
  pagesAround,
  type TableReply,
  type TableView,
  tableAddress,
} from "./tableRequest.ts";

const TIMEOUT_MS = 30_000;
const SEARCH_PAUSE_MS = 300;
const LENGTHS = [10, 25, 50, 100];
const IN_USE = ":hover, :focus-within";
const LEAST_WIDTH = 6.5;

export interface Column<Row> {
  /** What the server sorts by. */
  name: string;
  /** The field of the record, where it has another name. */
  data?: string;
  title: string;
  isSortable?: boolean;
  /** What stands in the cell: a text, or a template. It depends on the record alone, for only changed ones are drawn again. */
  cell: (row: Row, place: number) => unknown;
  class?: string;
  /** Its width in rem, whatever stands in it. Columns without one share the rest; if all have one, it goes to all. */
  width?: number;
}

export interface TableOptions<Row> {
  /** The address from the root of the site, with or without a query of its own. Without it the table waits for `open`. */
  url?: string;
  columns: readonly Column<Row>[];
  /** A record keeps its elements as long as it keeps its key, and with them the focus and the selected text. */
  key: (row: Row) => unknown;
  /** The classes and the colour of a row, which may be one that the server chose, and what it carries for scripts. */
  row?: (row: Row) => { class?: string; tint?: string; id?: number };
  order?: [column: number, direction: TableView["direction"]];
  length?: number;
  hasSearch?: boolean;
  /** New records come on top at once, also while the pointer rests on the others: there is nothing to click on. */
  isJournal?: boolean;
  /** Asks for the shown page again, and shows when the list has stopped refreshing. */
  refreshButton?: HTMLElement;
  /** What that button does where a reload isn't enough. */
  refresh?: () => Promise<unknown>;
  /** Says why there are no records, and what can be done. */
  emptyText?: string;
  /** The attributes by which scripts find the table. */
  id?: string;
  name?: string;
  /** Page, order and length are kept in the browser under this name. */
  savedAs?: string;
  /** The message code by which the route tells of a failure, where it does so with the code 200. */
  failure?: string;
  /** Called after every draw. */
  onDraw?: (reply: TableReply<Row>) => void;
}

type Answer<Row> = RequestResult<TableReply<Row> | Row[]>;

/** Shows on the refresh button of a list that its records are those of an earlier answer. */
export function markRefresh(button: HTMLElement, hasStopped: boolean): void {
  button.classList.toggle("is-stopped", hasStopped);
  button.ariaLabel = hasStopped ? LANG_FILE.dataTablesLanguage.sRefreshStopped : LANG_FILE.refresh;
}

/** A table whose records are searched, sorted and cut into pages by the server. */
export class PagedTable<Row> {
  /** The records of the shown page, as the server listed them last. */
  rows: readonly Row[] = [];
  /** Whether the last answer was a failure. The rows are then those of an earlier one. */
  hasFailed = false;
  readonly #answers = new LatestAnswer();
  #places: readonly Place<Row>[] = [];
  /** Whether the records may stand otherwise than the server listed them. */
  #isHeld = false;
  /** Whether they are those of another list than the one that was asked for. */
  #isOutdated = false;
  #url = "";
  #view: TableView;
  #reply?: TableReply<Row>;
  /** The place of the first drawn record; that of the view may be ahead of it. */
  #start = 0;
  #requests = 0;
  #unanswered = 0;
  #searchTimer = 0;

  constructor(
    private readonly host: HTMLElement,
    private readonly options: TableOptions<Row>,
  ) {
    const { refreshButton, refresh = () => this.reload() } = options;
    // A later table in the same place takes the button over.
    if (refreshButton) refreshButton.onclick = () => void whileBusy(refreshButton, refresh);
    const [column, direction] = options.order ?? [0, "asc"];
    this.#view = { start: 0, length: options.length ?? 10, column, direction, search: "", ...this.#saved() };
    this.#draw();
    if (options.url) void this.open(options.url);
  }

  get isLoading(): boolean {
    return this.#unanswered > 0;
  }

  /** The record of the row that an element stands in. */
  rowOf(element: Element): Row | undefined {
    return this.#places[Number(element.closest("tr")?.dataset.num)]?.row;
  }

  onClick<Control extends HTMLElement>(
    button: string,
    handle: (row: Row, control: Control) => unknown,
  ): void {
    onRowClick(this.host, this, button, handle);
  }

  /** Turns to another address. What is shown stays until the answer is here, but can't be clicked on. */
  open(url: string, resetPage = false): Promise<boolean> {
    this.#isOutdated ||= url !== this.#url;
    this.#url = url;
    return this.#show(resetPage ? { start: 0 } : {});
  }

  /** Goes back to the first page. */
  restart(): Promise<boolean> {
    return this.#show({ start: 0 });
  }

  /** Asks for the shown page again, without a sign of it. True once the answer is drawn. */
  async reload({ url = this.#url, isPoll = false } = {}): Promise<boolean> {
    this.#url = url;
    return url !== "" && this.#load(this.#answers.poll(), true, isPoll);
  }

  /** Changes shown records between two loads. Those that `change` hands back as they were aren't drawn again. */
  change(change: (row: Row) => Row): void {
    this.rows = this.rows.map(change);
    this.#places = this.#places.map((place) => ({ ...place, row: change(place.row) }));
    this.#draw();
  }

  /** Empties the place of the table; an answer that is still to come is dropped. */
  remove(): void {
    clearTimeout(this.#searchTimer);
    this.#answers.end();
    this.#isHeld = false;
    this.host.ariaBusy = null;
    render(nothing, this.host);
  }

  #show(change: Partial<TableView>): Promise<boolean> {
    this.#view = { ...this.#view, ...change };
    this.#save();
    this.#draw();
    this.host.ariaBusy = "true";
    return this.#load(this.#answers.open());
  }

  async #load(isWanted: () => boolean, isReload = false, isPoll = false): Promise<boolean> {
    const view = this.#view;
    const answer = await this.#ask(view, isPoll);
    if (!isWanted()) return false;
    this.host.ariaBusy = null;
    const table = this.#tableOf(answer);
    this.hasFailed = !table;
    if (table) {
      const { recordsFiltered, data } = table;
      const isShorter = recordsFiltered < (this.#reply?.recordsFiltered ?? 0);
      this.#reply = table;
      this.rows = keepUnchanged(this.rows, data, this.options.key);
      this.#start = view.start;
      // All records of the page have left it.
      if (!data.length && view.start > 0)
        return this.#show({ start: lastStart(recordsFiltered, view.length) });
      this.#arrange(isReload, isPoll && !isShorter && recordsFiltered > data.length);
    } else if (this.#isOutdated) {
      this.#reply = undefined;
      this.rows = [];
    }
    this.#isOutdated = false;
    this.#drawAnswer();
    if (!table) return false;
    if (!isReload) this.host.querySelector(".table-rows")?.scrollTo({ top: 0 });
    this.options.onDraw?.(table);
    return true;
  }

  async #ask(view: TableView, isPoll: boolean): Promise<Answer<Row>> {
    this.#unanswered++;
    const answer = await QueryAjax<TableReply<Row> | Row[]>({
      url: tableAddress(this.#url, ++this.#requests, view, this.options.columns),
      method: "GET",
      // A poll that waits for long would keep the next one away.
      timeout: isPoll ? undefined : TIMEOUT_MS,
      isPoll,
    });
    this.#unanswered--;
    return answer;
  }

  /** The page of records in an answer. Nothing after a failure, also one with the code of a success. */
  #tableOf({ ok, reply }: Answer<Row>): TableReply<Row> | undefined {
    const { failure } = this.options;
    if (!ok) return undefined;
    if (failure && reply.messageCode === failure) {
      ShowMessage("error", failure);
      return undefined;
    }
    const table = (Array.isArray(reply.data) ? reply : reply.data) as TableReply<Row> | undefined;
    return table ?? { recordsTotal: 0, recordsFiltered: 0, data: [] };
  }

  /** Keeps the focus in its cell: a command may have replaced the button that it was given by. */
  #drawAnswer(): void {
    const cell = this.host.querySelector("tbody td:focus-within");
    this.#draw();
    if (cell?.isConnected && !cell.matches(":focus-within"))
      takeFocus(cell.querySelector("button:enabled") ?? cell.querySelector("button"));
    this.#settle();
  }

  /** Gives the records their places. While somebody may be about to click on one, a reload moves none of them. */
  #arrange(isReload: boolean, hasOtherPages: boolean): void {
    const body = this.host.querySelector("tbody");
    this.#isHeld = isReload && !this.options.isJournal && body?.matches(IN_USE) === true;
    if (!this.#isHeld || !body) {
      this.#places = this.rows.map((row) => ({ row }));
      return;
    }
    const elements = [...body.rows];
    this.#places = keepPlaces(this.#places, this.rows, this.options.key, {
      pointed: new Set(elements.flatMap((element, place) => (element.matches(IN_USE) ? place : []))),
      hasOtherPages,
      heightOf: (place) => elements[place]?.getBoundingClientRect().height ?? 0,
    });
  }

  /** Goes back to the order of the server, once pointer and focus have left the rows. */
  #settle(): void {
    if (!this.#isHeld || this.host.querySelector("tbody")?.matches(IN_USE)) return;
    this.#arrange(false, false);
    this.#draw();
  }

  #draw(): void {
    const { refreshButton, hasSearch = true } = this.options;
    if (refreshButton) markRefresh(refreshButton, this.hasFailed);
    render(
      html`
        ${hasSearch ? html`<div class="table-tools">${this.#searchField()}</div>` : nothing}
        ${this.#table()}
        <div class="table-foot">${this.#lengthMenu()} ${this.#info()} ${this.#pager()}</div>
      `,
      this.host,
    );
  }

  #table() {
    const { columns, key, id, name } = this.options;
    const width = columns.reduce((sum, { width = LEAST_WIDTH }) => sum + width, 0);
    return html`
      <div class="table-rows">
        <table
          class="table paged-table"
          style=${styleMap({ "--least-width": `${width}rem` })}
          id=${id ?? nothing}
          data-table=${name ?? nothing}
        >
          <thead>
            <tr>${columns.map((column, place) => this.#head(column, place))}</tr>
          </thead>
          <tbody ?inert=${this.#isOutdated} @mouseleave=${() => this.#settle()} @focusout=${() => setTimeout(() => this.#settle())}>
            ${
              this.rows.length
                ? repeat(
                    this.#places,
                    ({ row }) => key(row),
                    ({ row, gap }, place) =>
                      guard([row, gap, place], () => (gap ? this.#gap(gap) : this.#row(row, place))),
                  )
                : html`<tr class="is-notice"><td colspan=${columns.length}>${this.#notice()}</td></tr>`
            }
          </tbody>
        </table>
      </div>
    `;
  }

  #gap(height: number) {
    const size = styleMap({ height: `${height}px` });
    return html`<tr class="is-gap" style=${size}><td colspan=${this.options.columns.length}></td></tr>`;
  }

  #row(row: Row, place: number) {
    const { class: classes = "", tint, id } = this.options.row?.(row) ?? {};
    return html`
      <tr class=${classes} style=${styleMap({ "--colour": tint })} data-id=${id ?? nothing} data-num=${place}>
        ${this.options.columns.map(
          (column) =>
            html`<td class=${column.class ?? ""} data-title=${column.title}>${column.cell(row, place)}</td>`,
        )}
      </tr>
    `;
  }

  #head({ title, isSortable = true, class: classes = "", width }: Column<Row>, place: number) {
    const size = styleMap({ width: width && `${width}rem` });
    if (!isSortable) return html`<th class=${classes} style=${size}>${title}</th>`;
    const { column, direction } = this.#view;
    const isSorted = column === place;
    const next = isSorted && direction === "asc" ? "desc" : "asc";
    const { sSortAscending, sSortDescending } = LANG_FILE.dataTablesLanguage.oAria;
    const sorted = direction === "asc" ? "ascending" : "descending";
    return html`
      <th class=${classes} style=${size} aria-sort=${isSorted ? sorted : nothing}>
        <button
          class="sorter"
          type="button"
          aria-label="${title}: ${next === "asc" ? sSortAscending : sSortDescending}"
          @click=${() => void this.#show({ column: place, direction: next, start: 0 })}
        >${title}</button>
      </th>
    `;
  }

  #notice() {
    const { sLoadingRecords, sLoadFailed, sZeroRecords, sEmptyTable } = LANG_FILE.dataTablesLanguage;
    if (this.hasFailed) return sLoadFailed;
    if (!this.#reply) return html`<span class="spinner-border spinner-border-sm"></span> ${sLoadingRecords}`;
    return this.#view.search ? sZeroRecords : (this.options.emptyText ?? sEmptyTable);
  }

  #lengthMenu() {
    const [before, after] = LANG_FILE.dataTablesLanguage.sLengthMenu.split("_MENU_");
    const choose = ({ target }: Event) =>
      void this.#show({ length: Number((target as HTMLSelectElement).value), start: 0 });
    return html`
      <label class="table-length">
        ${before}
        <select class="form-select form-select-sm" @change=${choose}>
          ${LENGTHS.map((length) => html`<option ?selected=${length === this.#view.length}>${length}</option>`)}
        </select>
        ${after}
      </label>
    `;
  }

  #searchField() {
    const { sSearch, sSearchPlaceholder } = LANG_FILE.dataTablesLanguage;
    const search = ({ target }: Event) => {
      clearTimeout(this.#searchTimer);
      const { value } = target as HTMLInputElement;
      this.#searchTimer = window.setTimeout(
        () => void this.#show({ search: value, start: 0 }),
        SEARCH_PAUSE_MS,
      );
    };
    return html`
      <input
        class="form-control form-control-sm table-search"
        type="search"
        aria-label=${sSearch}
        placeholder=${sSearchPlaceholder}
        @input=${search}
      />
    `;
  }

  #info() {
    const { recordsTotal = 0, recordsFiltered = 0 } = this.#reply ?? {};
    const { sInfo, sInfoEmpty, sInfoFiltered } = LANG_FILE.dataTablesLanguage;
    if (!this.#reply) return nothing;
    if (!this.rows.length) return html`<span>${sInfoEmpty}</span>`;
    const numbers = {
      START: this.#start + 1,
      END: this.#start + this.rows.length,
      TOTAL: recordsFiltered,
      MAX: recordsTotal,
    };
    const filtered = this.#view.search ? ` ${withNumbers(sInfoFiltered, numbers)}` : "";
    return html`<span>${withNumbers(sInfo, numbers)}${filtered}</span>`;
  }

  #pager() {
    const { start, length } = this.#view;
    const pages = Math.ceil((this.#reply?.recordsFiltered ?? 0) / length);
    if (pages < 2) return nothing;
    const page = Math.floor(start / length);
    const { sPages, sPrevious, sNext } = LANG_FILE.dataTablesLanguage.oPaginate;
    const turn = (to: number, content: unknown, label: string | typeof nothing = nothing) => html`
      <button
        class="pager-button"
        type="button"
        aria-label=${label}
        aria-current=${to === page ? "page" : nothing}
        ${off(to < 0 || to >= pages)}
        @click=${() => void this.#show({ start: to * length })}
      >${content}</button>
    `;
    return html`
      <nav class="pager" aria-label=${sPages}>
        ${turn(page - 1, html`<i class="fe fe-chevron-left"></i>`, sPrevious)}
        ${pagesAround(page, pages).map((shown) => turn(shown, shown + 1))}
        ${turn(page + 1, html`<i class="fe fe-chevron-right"></i>`, sNext)}
      </nav>
    `;
  }

  #saved(): Partial<TableView> {
    const { savedAs } = this.options;
    const saved = savedAs && localStorage.getItem(savedAs);
    return saved ? JSON.parse(saved) : {};
  }

  #save(): void {
    const { search, ...kept } = this.#view;
    if (this.options.savedAs) localStorage.setItem(this.options.savedAs, JSON.stringify(kept));
  }
}
