import "./periodTable.css";
import { html } from "lit-html";
import type { EditedZone } from "../../src/routes/mangment/objectsController.ts";
import { LANG_FILE } from "../runtime/language.ts";

export type ZonePeriod = EditedZone["periods"][number];

/** The names of the days, Monday first. */
export function weekdayNames(): string[] {
  const { mon, tue, wed, thu, fri, sat, sun } = LANG_FILE.week;
  return [mon, tue, wed, thu, fri, sat, sun];
}

/** A table with a row for each period of a week. */
export function periodTable(rows: unknown) {
  const { activate, week } = LANG_FILE;
  // "ON/OFF" may take two lines.
  const titles = ["№", activate.replace("/", "/\u200B"), ...weekdayNames(), week.from, week.to];
  return html`
    <table class="period-table">
      <thead>
        <tr>${titles.map((title) => html`<th scope="col">${title}</th>`)}</tr>
      </thead>
      <tbody>${rows}</tbody>
    </table>
  `;
}

/** The hours of a zone, as they are shown where they can't be changed. */
export function periodRow({ number, days, from, to, active }: ZonePeriod, state: unknown = mark(active)) {
  const isOn = (_name: string, place: number) => html`<td>${mark((Number(days) & (1 << place)) !== 0)}</td>`;
  return html`
    <tr class="j-period ${active ? "tr-success" : "tr-danger"}">
      <th scope="row">${number}</th>
      <td>${state}</td>
      ${weekdayNames().map(isOn)}
      <td>${from}</td>
      <td>${to}</td>
    </tr>
  `;
}

export function mark(isOn: boolean | null) {
  const { yes, no } = LANG_FILE.employee;
  return html`<span class=${isOn ? "is-on" : "is-off"} role="img" aria-label=${isOn ? yes : no}>${isOn ? "✓" : "✕"}</span>`;
}
