import { html, nothing, render } from "lit-html";
import { styleMap } from "lit-html/directives/style-map.js";
import { LatestAnswer } from "../runtime/latest.ts";
import "./table.css";
import { onRowClick } from "./rowClicks.ts";
import type { Column } from "./table.ts";

interface ShortTableOptions<Row> {
  columns: readonly Omit<Column<Row>, "name" | "isSortable">[];
  /** Stands in the place of the records. Without it an empty list shows nothing at all. */
  emptyText?: string;
}

/** A list that is short enough to come whole, in the look of the others. */
export class ShortTable<Row> {
  rows: readonly Row[] = [];
  readonly #answers = new LatestAnswer();

  constructor(
    private readonly host: HTMLElement,
    private readonly options: ShortTableOptions<Row>,
  ) {}

  /** Shows the records once they are here, unless those that were asked for later came first. All stays if there are none. */
  async load(coming: Promise<readonly Row[] | undefined>): Promise<void> {
    const isNews = this.#answers.poll();
    const rows = await coming;
    if (rows && isNews()) this.show(rows);
  }

  show(rows: readonly Row[]): void {
    this.rows = rows;
    render(rows.length || this.options.emptyText ? this.#table() : nothing, this.host);
  }

  rowOf(element: Element): Row | undefined {
    return this.rows[Number(element.closest("tr")?.dataset.num)];
  }

  onClick(button: string, handle: (row: Row, button: HTMLElement) => unknown): void {
    onRowClick(this.host, this, button, handle);
  }

  #table() {
    const { columns, emptyText } = this.options;
    const head = ({ title, width }: (typeof columns)[number]) =>
      html`<th style=${styleMap({ width: width && `${width}rem` })}>${title}</th>`;
    const row = (record: Row, place: number) => html`
      <tr data-num=${place}>
        ${columns.map(
          ({ title, class: classes = "", cell }) =>
            html`<td class=${classes} data-title=${title}>${cell(record, place)}</td>`,
        )}
      </tr>
    `;
    const notice = html`<tr class="is-notice"><td colspan=${columns.length}>${emptyText}</td></tr>`;
    return html`
      <table class="table paged-table">
        <thead><tr>${columns.map(head)}</tr></thead>
        <tbody>${this.rows.length ? this.rows.map(row) : notice}</tbody>
      </table>
    `;
  }
}
