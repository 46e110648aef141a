import "./recordTree.css";
import { html, nothing, render } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { styleMap } from "lit-html/directives/style-map.js";
import { runCommand } from "../runtime/command.ts";
import { find, onClick } from "../runtime/dom.ts";
import { LANG_FILE } from "../runtime/language.ts";
import { LatestAnswer } from "../runtime/latest.ts";
import { QueryAjax } from "../runtime/requests.ts";
import { fullscreenButton, iconButton } from "./cells.ts";
import { drawAroundPointer } from "./listPlaces.ts";
import { onRowClick } from "./rowClicks.ts";
import { CollapsedCardAll, ShowCardAll } from "./treeLists.ts";
import { childrenOf, type ParentMap, type TreeRecord } from "./trees.ts";

interface TreeSettings<Row> {
  /** The route that lists the records by their parents, and the one of a single record. */
  list: string;
  record: string;
  title: (row: Row) => unknown;
  colour?: (row: Row) => string | null;
  body: (row: Row) => unknown;
  /** The name of the button that adds a record below another. */
  addBelow: string;
  /** The class of the button that deletes a record. */
  remover?: string;
  /** What handles the button that opens a card: the frame, unless the page does it itself. */
  toggle?: string;
  /** Called whenever records have come. */
  onDraw?: () => void;
}

/** The records of a site as a tree of cards, which are closed at first. A reload leaves each as it is. */
export class RecordTree<Row extends TreeRecord> {
  /** The records as they came last. */
  records: ParentMap<Row> = {};
  /** Tells an editor that the records have come, or come anew. */
  onNews?: () => void;
  readonly #box: HTMLElement;
  readonly #answers = new LatestAnswer();

  /** The list is a card with a place for the tree, and buttons to open and close all. */
  constructor(
    list: HTMLElement,
    private readonly settings: TreeSettings<Row>,
  ) {
    const { record, remover = "j-btn-del" } = settings;
    this.#box = find(".j-tree", list);
    onClick(find(".j-card-show-all", list), ShowCardAll);
    onClick(find(".j-card-collapsed-all", list), CollapsedCardAll);
    this.onClick(remover, ({ id }, button) => this.remove(`${record}/${id}`, button));
    render(notice(LANG_FILE.dataTablesLanguage.sLoadingRecords), this.#box);
    void this.reload();
  }

  /** Deletes what stands under an address of the server. */
  remove(url: string, button: HTMLElement): void {
    void runCommand({ url, method: "DELETE", button, refresh: () => this.reload() });
  }

  /** Brings the tree up to date. After a failure it stays as it was. */
  async reload(): Promise<void> {
    const isNews = this.#answers.poll();
    const { ok, reply } = await QueryAjax<ParentMap<Row>>({ url: this.settings.list, method: "GET" });
    if (!isNews()) return;
    const { sEmptyTable, sLoadFailed } = LANG_FILE.dataTablesLanguage;
    if (ok) this.records = reply.data ?? {};
    const tree = this.#listBelow(0);
    const again = html`
      <button class="btn" type="button" @click=${() => this.reload()}>${LANG_FILE.refresh}</button>
    `;
    const content = tree === nothing ? notice(ok ? sEmptyTable : [sLoadFailed, again]) : tree;
    drawAroundPointer(this.#box, () => render(content, this.#box));
    if (!ok) return;
    this.settings.onDraw?.();
    this.onNews?.();
  }

  /** The record on whose card an element stands. */
  rowOf(element: Element): Row | undefined {
    const id = Number(element.closest<HTMLElement>("li")?.dataset.id);
    const rows = Object.values(this.records).flatMap((children) => Object.values(children ?? {}));
    return rows.find((record) => record.id === id);
  }

  onClick(button: string, handle: (row: Row, button: HTMLElement) => unknown): void {
    onRowClick(this.#box, this, button, handle);
  }

  #listBelow(parentId: number): unknown {
    const children = childrenOf(this.records, parentId);
    if (!children.length) return nothing;
    const item = (row: Row) => html`<li data-id=${row.id}>${this.#card(row)}${this.#listBelow(row.id)}</li>`;
    return html`<ul class="parent-ul record-tree">${repeat(children, ({ id }) => id, item)}</ul>`;
  }

  #card(row: Row) {
    const { edit, del } = LANG_FILE;
    const { title, colour, body, addBelow, remover = "j-btn-del", toggle = "card-collapse" } = this.settings;
    return html`
      <article class="card card-collapsed" style=${styleMap({ "--colour": colour?.(row) })}>
        <header class="card-header">
          <button class="btn btn-icon j-toggle" type="button" data-toggle=${toggle} aria-label=${row.name ?? ""} aria-expanded="false">
            <i class="fe fe-chevron-up"></i>
          </button>
          <h3 class="card-title">${title(row)}</h3>
          <div class="card-tools">
            ${fullscreenButton()}
            ${iconButton("j-btn-edit", "edit", edit)} ${iconButton("j-btn-add-child", "add-below", addBelow)}
            ${iconButton(remover, "trash", del)}
          </div>
        </header>
        <div class="card-body">${body(row)}</div>
      </article>
    `;
  }
}

function notice(text: unknown) {
  return html`<p class="tree-notice">${text}</p>`;
}
