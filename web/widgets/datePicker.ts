import "flatpickr/dist/flatpickr.css";
import "./datePicker.css";
import flatpickr from "flatpickr";
import { Russian } from "flatpickr/dist/l10n/ru.js";
import { LANG_SYSTEM } from "../runtime/language.ts";
import { timeOfDay, timeOfDayText } from "../runtime/time.ts";

type Instance = flatpickr.Instance;

interface DateSettings {
  /** Asked each time: a page may stay open for days. */
  earliest?: () => number | undefined;
  latest?: () => number | undefined;
}

/** What both kinds of fields have in common. The fields raise `change` when the user changes them, not when the code does. */
const common: flatpickr.Options.Options = {
  enableTime: true,
  time_24hr: true,
  allowInput: true,
  disableMobile: true,
};

/** Above its field a pop-up hides nothing of what comes next. Where there is no room it goes below. */
const placeAbove: flatpickr.Options.Hook = (_dates, _text, { _input, calendarContainer, set }) =>
  set("position", _input.getBoundingClientRect().top > calendarContainer.offsetHeight ? "above" : "auto");

/** A field for a date with its time. */
export class DateTimePicker {
  readonly #picker: Instance;
  /** What the code has set, which holds as long as the field shows it: the field itself has no seconds. */
  #set?: { time: number | undefined; text: string };

  constructor(
    private readonly field: HTMLInputElement,
    { earliest, latest }: DateSettings = {},
  ) {
    const isRussian = LANG_SYSTEM === "ru";
    const accept = (minDate?: number, maxDate?: number) => this.#picker.set({ minDate, maxDate });
    this.#picker = flatpickr(field, {
      ...common,
      dateFormat: isRussian ? "d.m.Y H:i" : "d/m/Y H:i",
      locale: isRussian ? Russian : { firstDayOfWeek: 1 },
      appendTo: field.closest("dialog") ?? undefined,
      // The bounds are for the user. What the code sets is never out of them.
      onOpen: [placeAbove, () => accept(earliest?.(), latest?.())],
      onClose: () => accept(),
    });
  }

  /** An instant. */
  get time(): number | undefined {
    const { value } = this.field;
    return this.#set?.text === value ? this.#set.time : this.#picker.selectedDates[0]?.getTime();
  }

  set time(time: number | undefined) {
    this.#picker.setDate(time === undefined ? [] : new Date(time), false);
    this.#set = { time, text: this.field.value };
  }

  set isEnabled(isEnabled: boolean) {
    this.field.disabled = !isEnabled;
  }
}

/** A field for a time of day. It always holds one: in the place of what can't be read comes the one before. */
export class TimePicker {
  readonly #picker: Instance;
  #last: number;

  constructor(private readonly field: HTMLInputElement) {
    this.#picker = flatpickr(field, {
      ...common,
      noCalendar: true,
      dateFormat: "H:i",
      defaultDate: field.dataset.defValue,
      appendTo: field.closest("dialog") ?? undefined,
      onOpen: placeAbove,
      onClose: ([chosen]) => {
        if (chosen) this.#last = this.timeOfDay;
        else this.timeOfDay = this.#last;
      },
    });
    this.#last = this.timeOfDay;
  }

  get timeOfDay(): number {
    return timeOfDay(this.field.value);
  }

  set timeOfDay(time: number) {
    this.#last = time;
    this.#picker.setDate(timeOfDayText(time), false);
  }
}
