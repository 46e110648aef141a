/*
 * Turns absence periods into something to look at: a table with a row for each period, or pairs of
 * label and text that a dialog can lay out itself. Both ask lockPeriodState at the time of
 * drawing, and its answer picks the icon, the row colour and the status word. The table builds its
 * cells from the same pairs, so a fact added to them shows up in both places.
 */
import { html, nothing } from "lit-html";
import { lockPeriodState } from "../../../../src/core/lockPeriodState.ts";
import type { ListedLockPeriod } from "../../../../src/routes/employeesLockController.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { instantText } from "../../../runtime/time.ts";

type EnteredField = "reasonId" | "reasonName" | "dateFrom" | "dateTo" | "status" | "isIncludeReport";

/** What the dialog makes of a period. */
export type EnteredPeriod = Pick<ListedLockPeriod, EnteredField>;

/** The periods of a new employee aren't stored yet, and have no id. */
export type Period = EnteredPeriod & Partial<Pick<ListedLockPeriod, "id" | "updatedAt">>;

/**
 * The answer of lockPeriodState is used directly as the key, so a new state needs an entry here.
 * The text is itself a key, into absenceTime.substatus, and not the word shown.
 */
const looks = {
  ACTIVE: { icon: "check-circle", tint: "tr-success", text: "active" },
  WAITING: { icon: "clock", tint: "tr-warning", text: "waiting" },
  COMPLETED: { icon: "minus-circle", tint: "tr-info", text: "completed" },
  BLOCKED: { icon: "lock", tint: "tr-disactive", text: "blocked" },
} as const;

const lookOf = (period: Period) => looks[lockPeriodState(period)];

/** What a period is about, each with its label. */
export function periodFacts(period: Period): [label: string, text: string][] {
  const { absenceTime } = LANG_FILE.employee;
  // No time, and also 0, gives an empty text, so a period without an end has a blank there.
  const date = (time: number | null) => (time ? instantText(time) : "");
  return [
    [absenceTime.status, absenceTime.substatus[lookOf(period).text]],
    [absenceTime.cause, period.reasonName ?? ""],
    [absenceTime.validFrom, date(period.dateFrom)],
    [absenceTime.validTo, date(period.dateTo)],
  ];
}

export function periodsTable(periods: readonly Period[], buttons?: unknown) {
  // The place counts from 0: the row with data-num 2 shows periods[2].
  const row = (period: Period, place: number) => {
    const { icon, tint } = lookOf(period);
    return html`
      <tr class=${tint} data-num=${place}>
        <td><i class="fe fe-${icon}"></i></td>
        ${periodFacts(period).map(([label, text]) => html`<td data-title=${label}>${text}</td>`)}
        ${buttons ? html`<td class="cell-actions">${buttons}</td>` : nothing}
      </tr>
    `;
  };
  return html`<table class="absences"><tbody>${periods.map(row)}</tbody></table>`;
}
