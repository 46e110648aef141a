/*
 * Draws seven rows of weekly hours, and fills and reads them through one PeriodFields per row.
 * show() sets every row to the whole week and then lays the stored periods over that. For a zone
 * without stored periods it also notes all rows as untouched. The first edit that really narrows
 * the hours then turns off the rows still untouched, since their whole week would leave the zone
 * open anyway.
 */
import { html, render } from "lit-html";
import type { EditedZone } from "../../../src/routes/mangment/objectsController.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { timeOfDay } from "../../runtime/time.ts";
import { PeriodFields, type SetPeriod, WHOLE_WEEK } from "../../widgets/periodFields.ts";
import { periodTable, weekdayNames } from "../../widgets/periodTable.ts";

const numbers = [1, 2, 3, 4, 5, 6, 7];

/**
 * Keeps the hours of the whole week but has no days and isn't active, so it lets nobody in.
 */
const NEVER: SetPeriod = { ...WHOLE_WEEK, days: 0, active: false };

/** The seven periods in which a zone can be entered on schedule. */
export class TimeZoneFields {
  readonly #periods: Map<number, PeriodFields>;
  /** Periods of a new zone that nobody has set. */
  readonly #untouched = new Set<number>();

  constructor(box: HTMLElement) {
    // The rows must be drawn before the constructor looks them up by their class below.
    render(periodTable(numbers.map(rowTemplate)), box);
    this.#periods = new Map(
      numbers.map((number) => [number, new PeriodFields(find(`.j-period-${number}`, box))]),
    );
    for (const number of numbers)
      find(`.j-period-${number}`, box).addEventListener("change", () => this.#touch(number));
  }

  /** A period that isn't stored holds the whole week. */
  show(stored: EditedZone["periods"] = []): void {
    this.#untouched.clear();
    for (const [number, period] of this.#periods) {
      period.show(WHOLE_WEEK);
      // With even one stored period no row counts as untouched, so editing a stored schedule never
      // switches off other rows.
      if (!stored.length) this.#untouched.add(number);
    }
    for (const { number, days, from, to, active } of stored)
      this.#periods.get(Number(number))?.show({
        days: days ?? 0,
        from: timeOfDay(from ?? ""),
        to: timeOfDay(to ?? ""),
        active: Boolean(active),
      });
  }

  /** Whether all hours can be taken. One that can't says so. */
  isReadable(): boolean {
    // Stops at the first row that can't be read, so only that one reports its fault.
    return [...this.#periods.values()].every((fields) => fields.isReadable());
  }

  /**
   * Returns all seven periods, the inactive ones included, each with its number.
   */
  read() {
    return Array.from(this.#periods, ([number, fields]) => ({ number, ...fields.read() }));
  }

  /** Beside a period that holds the whole week no other would close anything. */
  #touch(number: number): void {
    // An edited row is out of the set for good, even if the edit narrowed nothing, and won't be
    // switched off by a later edit elsewhere.
    this.#untouched.delete(number);
    const { active, days, from, to } = this.#periods.get(number)?.read() ?? NEVER;
    const isWhole = days === WHOLE_WEEK.days && from === WHOLE_WEEK.from && to === WHOLE_WEEK.to;
    // In a new zone, ticking off Sunday in active row 1 makes it narrower than the week, so rows 2
    // to 7 are switched off. If row 1 is inactive or still whole, they stay as they are.
    if (!active || isWhole) return;
    for (const other of this.#untouched) this.#periods.get(other)?.show(NEVER);
    this.#untouched.clear();
  }
}

function rowTemplate(number: number) {
  const { activate, week } = LANG_FILE;
  // Checkbox names repeat from row to row, so they mean something only within their own row. Days
  // count from 1: place 0 becomes day-1.
  const box = (name: string, label: string) => html`
    <td><input class="form-check-input" type="checkbox" name=${name} aria-label="${number}: ${label}" /></td>
  `;
  const time = (name: string, label: string) => html`
    <td><input class="form-control" name="${name}-${number}" aria-label="${number}: ${label}" autocomplete="off" /></td>
  `;
  return html`
    <tr class="j-period-${number}">
      <th scope="row">${number}</th>
      ${box("active", activate)} ${weekdayNames().map((day, place) => box(`day-${place + 1}`, day))}
      ${time("from", week.from)} ${time("to", week.to)}
    </tr>
  `;
}
