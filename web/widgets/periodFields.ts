import { find } from "../runtime/dom.ts";
import { Form } from "../runtime/forms.ts";
import { TimePicker } from "./datePicker.ts";

/** What people set of a period. */
export interface SetPeriod {
  /** One bit for each day, the lowest for Monday. */
  days: number;
  /** Times of day. */
  from: number;
  to: number;
  active: boolean;
}

export const WHOLE_WEEK: SetPeriod = { days: 127, from: 0, to: 86_340_000, active: true };

/**
 * The fields of a period, in a box of their own: `active` switches it on, seven named `day…` choose the days of the
 * week, Monday first, and `from…` and `to…` are its hours.
 */
export class PeriodFields {
  readonly #active: HTMLInputElement;
  readonly #days: HTMLInputElement[];
  readonly #from: TimePicker;
  readonly #to: TimePicker;
  readonly #hours: Form<Record<string, TimePicker["read"]>>;

  constructor(box: HTMLElement) {
    this.#active = find("[name=active]", box);
    this.#days = [...box.querySelectorAll<HTMLInputElement>('[name^="day"]')];
    const from = find<HTMLInputElement>('[name^="from"]', box);
    const to = find<HTMLInputElement>('[name^="to"]', box);
    this.#from = new TimePicker(from);
    this.#to = new TimePicker(to);
    this.#hours = new Form(box, { [from.name]: this.#from.read, [to.name]: this.#to.read });
    this.#active.addEventListener("change", () => this.#checkedBox());
  }

  show({ days, from, to, active }: SetPeriod): void {
    this.#active.checked = active;
    this.#showDays(days, active);
    this.#from.timeOfDay = from;
    this.#to.timeOfDay = to;
  }

  /** Whether both hours can be taken. One that can't says so. */
  isReadable(): boolean {
    return this.#hours.read() !== undefined;
  }

  read(): SetPeriod {
    return {
      days: bitsOf(this.#days),
      from: this.#from.timeOfDay,
      to: this.#to.timeOfDay,
      active: this.#active.checked,
    };
  }

  /** Without a period there are no days, and a new one takes all of them. */
  #checkedBox(): void {
    const { checked } = this.#active;
    this.#showDays(checked ? WHOLE_WEEK.days : 0, checked);
  }

  #showDays(days: number, isActive: boolean): void {
    for (const [place, box] of this.#days.entries()) {
      box.checked = (days & (1 << place)) !== 0;
      box.disabled = !isActive;
    }
  }
}

/** The first box gives the lowest bit. */
export function bitsOf(boxes: Iterable<HTMLInputElement>): number {
  return Array.from(boxes).reduce((bits, box, place) => bits | (Number(box.checked) << place), 0);
}
