import "flatpickr/dist/flatpickr.css";
import "./datePicker.css";
import flatpickr from "flatpickr";
import { Russian } from "flatpickr/dist/l10n/ru.js";
import { clearMarks, Refusal } from "../runtime/forms.ts";
import { LANG_FILE, LANG_SYSTEM } from "../runtime/language.ts";
import { timeOfDay, timeOfDayText } from "../runtime/time.ts";
import { readDate, readTime } from "./typedDates.ts";

type Instance = flatpickr.Instance;

interface DateSettings {
  /** Asked each time: a page may stay open for days. */
  earliest?: () => number | undefined;
  latest?: () => number | undefined;
  /** A date alone stands for its noon: that is the same day in browsers further west and east. */
  isDay?: boolean;
  /** Opened empty, the field takes the present time. */
  startsNow?: boolean;
  /** Where the calendar of an empty field opens, if that isn't today. */
  opensAt?: () => number;
  /** The end of a period: a day without a time is meant whole, and 23:59 is the end of the day. */
  isEnd?: boolean;
}

const NOON = 12;
const LAST_MINUTE = [23, 59] as const;

/** What all fields have in common. They raise `change` when the user changes them, not when the code does. */
const common: flatpickr.Options.Options = {
  enableTime: true,
  time_24hr: true,
  allowInput: true,
  disableMobile: true,
};

/**
 * Above its field a pop-up hides nothing of what comes next. Where there is no room it goes below. As a popover it isn't
 * cut off where a dialog ends.
 */
const placeAbove: flatpickr.Options.Hook = (_dates, _text, { _input, calendarContainer, set }) => {
  calendarContainer.popover = "manual";
  calendarContainer.showPopover();
  set("position", _input.getBoundingClientRect().top > calendarContainer.offsetHeight ? "above" : "auto");
};

const hide: flatpickr.Options.Hook = (_dates, _text, { calendarContainer }) => {
  calendarContainer.popover = null;
};

/** Makes a picker that takes what was typed at Enter, too, and leaves the key to the form. The library's own drops it. */
function startPicker(field: HTMLInputElement, options: flatpickr.Options.Options): Instance {
  field.addEventListener("keydown", (event) => {
    if (event.key !== "Enter") return;
    event.stopImmediatePropagation();
    picker.setDate(field.value, true);
    picker.close();
  });
  const picker: Instance = flatpickr(field, options);
  return picker;
}

function isDayPicked(event: Event): boolean {
  const isPicked = event.type === "click" || (event as KeyboardEvent).key === "Enter";
  return isPicked && (event.target as Element).closest(".flatpickr-day:not(.flatpickr-disabled)") !== null;
}

/** The library would give a day that is picked the hours of the one before. */
function endWithDay({ calendarContainer, hourElement, minuteElement }: Instance): void {
  const pick = (event: Event) => {
    if (!isDayPicked(event)) return;
    const [hours, minutes] = LAST_MINUTE;
    if (hourElement) hourElement.value = String(hours);
    if (minuteElement) minuteElement.value = String(minutes);
  };
  for (const type of ["click", "keydown"]) calendarContainer.addEventListener(type, pick, true);
}

/**
 * The library would wait for the time of the day that was picked, and hide the buttons below. Whoever wants another time
 * types it, or opens the calendar again.
 */
function closeAfterDay(picker: Instance): void {
  const close = (event: Event) => {
    if (!isDayPicked(event)) return;
    picker._input.focus();
    picker.close();
  };
  // The library takes the day first, and lets nobody further out hear of the click.
  picker.daysContainer?.addEventListener("click", close);
  picker.calendarContainer.addEventListener("keydown", close);
}

/** A field for a date, with its time or alone. What is typed and can't be taken as a whole stays in it. */
export class DateTimePicker {
  readonly #picker: Instance;
  /** What the code has set, which holds as long as the field shows it: the field itself has no seconds. */
  #set?: { time: number | undefined; text: string };
  #typed = "";

  constructor(
    private readonly field: HTMLInputElement,
    private readonly settings: DateSettings = {},
  ) {
    const { earliest, latest, isDay = false, startsNow = false, opensAt, isEnd = false } = settings;
    const isRussian = LANG_SYSTEM === "ru";
    const accept = (minDate?: number, maxDate?: number) => this.#picker.set({ minDate, maxDate });
    // The library empties the field when it finds no date in it.
    const keepTyped: flatpickr.Options.Hook = ([chosen]) => {
      if (!chosen) field.value = this.#typed;
    };
    // It also raises events of its own: after it has emptied the field, and when the user leaves it without a correction.
    field.addEventListener("input", (event) => {
      if (event.isTrusted) this.#typed = field.value;
      else if (!this.#picker.isOpen) event.stopPropagation();
    });
    this.#picker = startPicker(field, {
      ...common,
      enableTime: !isDay,
      dateFormat: (isRussian ? "d.m.Y" : "d/m/Y") + (isDay ? "" : " H:i"),
      locale: isRussian ? Russian : { firstDayOfWeek: 1 },
      appendTo: field.closest("dialog") ?? undefined,
      parseDate: (text) => {
        const date = readDate(text) ?? new Date(Number.NaN);
        if (isEnd && !text.includes(":")) date.setHours(...LAST_MINUTE);
        return date;
      },
      errorHandler: () => {},
      // The bounds are for the user. What the code sets is never out of them.
      onOpen: [
        placeAbove,
        () => accept(earliest?.(), latest?.()),
        () => {
          if (startsNow && !field.value) this.#picker.setDate(new Date(), true);
          else if (this.#picker.selectedDates.length) return;
          if (opensAt) this.#picker.jumpToDate(opensAt());
          // Whoever types a date puts it in the place of this one, or of what is no date.
          field.select();
        },
      ],
      onValueUpdate: keepTyped,
      onClose: [hide, () => accept(), keepTyped],
    });
    if (isEnd) endWithDay(this.#picker);
    closeAfterDay(this.#picker);
  }

  /** An instant. */
  get time(): number | undefined {
    const { value } = this.field;
    if (this.#set?.text === value) return this.#set.time;
    const { earliest, latest, isDay, isEnd } = this.settings;
    const chosen = this.#picker.selectedDates[0]?.getTime() ?? Number.NaN;
    const isAccepted = chosen >= (earliest?.() ?? chosen) && chosen <= (latest?.() ?? chosen);
    if (!isAccepted) return undefined;
    if (isDay) return new Date(chosen).setHours(NOON);
    const isLastMinute = chosen === new Date(chosen).setHours(...LAST_MINUTE, 0, 0);
    return isEnd && isLastMinute ? new Date(chosen).setHours(...LAST_MINUTE, 59, 999) : chosen;
  }

  set time(time: number | undefined) {
    clearMarks(this.field);
    this.#typed = "";
    this.#picker.setDate(time === undefined ? [] : new Date(time), false);
    this.#set = { time, text: this.field.value };
  }

  /** Reads the field for a form. */
  read = (typed: string): number | Refusal => {
    const { empty, date, dateRange } = LANG_FILE.field;
    return this.time ?? new Refusal(readDate(typed) ? dateRange : typed.trim() ? date : empty);
  };

  set isEnabled(isEnabled: boolean) {
    this.field.disabled = !isEnabled;
  }
}

/** A field for a time of day. It always holds one: in the place of what can't be read comes the one before. */
export class TimePicker {
  readonly #picker: Instance;
  #last: number;

  constructor(
    private readonly field: HTMLInputElement,
    /** A margin of minutes, without hours. */
    private readonly isMargin = false,
  ) {
    const read = (typed: string) => readTime(isMargin ? `0:${typed}` : typed);
    // Whoever ends it with Enter sees that the time before came back, and sends nothing yet.
    field.addEventListener("keydown", (event) => {
      if (event.key === "Enter" && !read(field.value)) event.preventDefault();
    });
    this.#picker = startPicker(field, {
      ...common,
      noCalendar: true,
      // The library would draw the months of a calendar that isn't there, and throw.
      monthSelectorType: "static",
      dateFormat: isMargin ? "i" : "H:i",
      defaultDate: field.dataset.defValue,
      appendTo: field.closest("dialog") ?? undefined,
      parseDate: (text) => read(text) ?? new Date(Number.NaN),
      errorHandler: () => {},
      onOpen: placeAbove,
      onClose: [
        hide,
        ([chosen]) => {
          if (chosen) this.#last = this.timeOfDay;
          else this.timeOfDay = this.#last;
        },
      ],
    });
    this.#picker.calendarContainer.classList.toggle("is-margin", isMargin);
    this.#last = this.timeOfDay;
  }

  get timeOfDay(): number {
    return timeOfDay(this.isMargin ? `0:${this.field.value}` : this.field.value);
  }

  set timeOfDay(time: number) {
    this.#last = time;
    this.#picker.setDate(timeOfDayText(time).slice(this.isMargin ? "00:".length : 0), false);
  }
}
