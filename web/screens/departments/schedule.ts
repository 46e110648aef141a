import { html, render } from "lit-html";
import type { ListedDepartment } from "../../../src/routes/mangment/departmentsController.ts";
import { find } from "../../runtime/dom.ts";
import { Form } from "../../runtime/forms.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { timeOfDay, timeOfDayText } from "../../runtime/time.ts";
import { TimePicker } from "../../widgets/datePicker.ts";

type Schedule = NonNullable<ListedDepartment["schedule"]>;

/** The fields of the working hours, each with its name and with what a new department gets. */
const fields = [
  { key: "dayStartTime", name: "day-start-time", usual: "08:00" },
  { key: "dayEndTime", name: "day-end-time", usual: "19:00" },
  { key: "lunchStartTime", name: "lunch-start-time", usual: "12:00" },
  { key: "lunchEndTime", name: "lunch-end-time", usual: "13:00" },
  { key: "startEarly", name: "start-early", usual: "00:15", isMargin: true },
  { key: "startLate", name: "start-late", usual: "00:15", isMargin: true },
  { key: "endEarly", name: "end-early", usual: "00:15", isMargin: true },
  { key: "endLate", name: "end-late", usual: "00:15", isMargin: true },
  { key: "outOfOffice", name: "out-of-office", usual: "00:30", isMargin: true },
] as const;

/** What a card tells of the working hours. */
export function scheduleLines(schedule: Schedule | undefined) {
  const { added } = LANG_FILE.departments;
  return html`
    <dl class="schedule-lines">
      ${fields.map(
        ({ key }) => html`
          <div><dt>${added[key]}</dt><dd>${schedule ? timeOfDayText(schedule[key]) : "-"}</dd></div>
        `,
      )}
    </dl>
  `;
}

/** The working hours in the editor. */
export class ScheduleFields {
  readonly #pickers: { key: keyof Schedule; name: string; picker: TimePicker; usual: string }[];
  readonly #form: Form<Record<string, TimePicker["read"]>>;

  constructor(box: HTMLElement) {
    const { added } = LANG_FILE.departments;
    const field = ({ key, name }: (typeof fields)[number]) => html`
      <label>
        <span class="form-label">${added[key]}</span>
        <input class="form-control" name=${name} autocomplete="off" />
      </label>
    `;
    render(fields.map(field), box);
    this.#pickers = fields.map(({ key, name, usual, ...kind }) => ({
      key,
      name,
      picker: new TimePicker(find(`[name="${name}"]`, box), "isMargin" in kind),
      usual,
    }));
    this.#form = new Form(
      box,
      Object.fromEntries(this.#pickers.map(({ name, picker }) => [name, picker.read])),
    );
  }

  /** Whether every field holds a time. Each that doesn't says so. */
  isReadable(): boolean {
    return this.#form.read() !== undefined;
  }

  show(schedule: Schedule | undefined): void {
    for (const { key, picker, usual } of this.#pickers)
      picker.timeOfDay = Number(schedule?.[key] ?? timeOfDay(usual));
  }

  read(): Partial<Schedule> {
    const hours = Object.fromEntries(this.#pickers.map(({ key, picker }) => [key, picker.timeOfDay]));
    return { ...hours, shortDay: 0, shortDayEndTime: 0 };
  }
}
