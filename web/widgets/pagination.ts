import "./pager.css";
import { html, nothing, render } from "lit-html";
import { buttonLoader } from "../runtime/busy.ts";
import { LANG_FILE } from "../runtime/language.ts";
import { withNumbers } from "../runtime/text.ts";
import { off } from "./off.ts";

const SLOTS = 7;

/** What the event "page-changing" asks for. */
export interface WantedPage {
  /** Pages count from 1 on. */
  page: number;
  /** How many records come before it. */
  start: number;
  length: number;
}

/**
 * Draws the bar in the page's list of class `pagination`, and which records are shown in `number-of-records`. Without
 * records it hides the `pagination-box` around both. A click raises "page-changing" on the document; whoever listens
 * draws the bar again once the page is here.
 */
export function drawPagination({
  page = 1,
  start = 0,
  length = 10,
  recordsTotal = 0,
}: Partial<WantedPage> & { recordsTotal?: number }): void {
  const box = document.querySelector<HTMLElement>(".pagination-box");
  if (box) box.hidden = recordsTotal <= 0;
  const bar = document.querySelector<HTMLElement>(".pagination");
  const line = document.querySelector<HTMLElement>(".number-of-records");
  if (recordsTotal <= 0 || !bar || !line) return;

  const { sInfo, oPaginate } = LANG_FILE.dataTablesLanguage;
  const END = Math.min(recordsTotal, length * page);
  line.textContent = withNumbers(sInfo, { START: start + 1, END, TOTAL: recordsTotal });

  const pages = Math.ceil(recordsTotal / length);
  const turnTo = (wanted: number) => (event: Event) => {
    buttonLoader(event.currentTarget as HTMLElement, "start");
    const detail: WantedPage = { page: wanted, start: (wanted - 1) * length, length };
    document.dispatchEvent(new CustomEvent("page-changing", { detail }));
  };
  const control = (id: string, text: string, wanted: number) => {
    const isOff = wanted < 1 || wanted > pages;
    return html`
      <li id=${id} class="page-item ${isOff ? "disabled" : ""}">
        <button class="page-link pager-button" type="button" ${off(isOff)} @click=${turnTo(wanted)}>${text}</button>
      </li>
    `;
  };
  const item = (shown: number) => {
    if (!shown) return html`<li class="page-item">...</li>`;
    const isActive = shown === page;
    return html`
      <li class="page-item current-page ${isActive ? "active" : ""}">
        <button
          class="page-link pager-button"
          type="button"
          aria-current=${isActive ? "page" : nothing}
          @click=${isActive ? nothing : turnTo(shown)}
        >${shown}</button>
      </li>
    `;
  };
  for (const button of bar.querySelectorAll<HTMLElement>(".btn-loading")) buttonLoader(button, "stop");
  const items = page >= 1 && page <= pages ? getPageList(pages, page, SLOTS).map(item) : [];
  render(
    [
      control("previous-page", oPaginate.sPrevious, page - 1),
      items,
      control("next-page", oPaginate.sNext, page + 1),
    ],
    bar,
  );
}

/** The numbers of the pages to offer, in at least five slots. 0 stands for a gap. */
export function getPageList(pages: number, page: number, slots: number): number[] {
  const side = slots < 9 ? 1 : 2;
  const left = Math.floor((slots - side * 2 - 3) / 2);
  const right = Math.floor((slots - side * 2 - 2) / 2);
  const range = (first: number, last: number) =>
    Array.from({ length: last - first + 1 }, (_, place) => first + place);
  const begin = range(1, side);
  const end = range(pages - side + 1, pages);
  if (pages <= slots) return range(1, pages);
  if (page <= slots - side - 1 - right) return [...range(1, slots - side - 1), 0, ...end];
  if (page >= pages - side - 1 - right)
    return [...begin, 0, ...range(pages - side - 1 - right - left, pages)];
  return [...begin, 0, ...range(page - left, page + right), 0, ...end];
}
