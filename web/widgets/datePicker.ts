import type flatpickr from "flatpickr";
import { Russian } from "flatpickr/dist/l10n/ru.js";
import { Refusal } from "../runtime/forms.ts";
import { LANG_FILE, LANG_SYSTEM } from "../runtime/language.ts";
import { withNumbers } from "../runtime/text.ts";
import { MILLISECONDS_IN_MINUTE, timeOfDay, timeOfDayText } from "../runtime/time.ts";
import { readDate, readTime } from "./typedDates.ts";
import { WindowedField } from "./windowedField.ts";

type DayElement = NonNullable<flatpickr.Instance["selectedDateElem"]>;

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

/** A field for a date, with its time or alone. */
export class DateTimePicker extends WindowedField {
  /** What the code has set, which holds as long as the field shows it: the field itself has no seconds. */
  #set?: { time: number | undefined; text: string };
  /** The text whose time nobody has chosen. */
  #proposal = "";

  constructor(
    field: HTMLInputElement,
    private readonly settings: DateSettings = {},
  ) {
    const { earliest, latest, isDay = false, startsNow = false, opensAt, isEnd = false } = settings;
    const isRussian = LANG_SYSTEM === "ru";
    const accept = (minDate?: number, maxDate?: number) => this.picker.set({ minDate, maxDate });
    super(field, (typed) => readDate(typed, isEnd ? LAST_MINUTE.join(":") : undefined), {
      enableTime: !isDay,
      dateFormat: (isRussian ? "d.m.Y" : "d/m/Y") + (isDay ? "" : " H:i"),
      locale: isRussian ? Russian : { firstDayOfWeek: 1 },
      // The bounds are for the user. What the code sets is never out of them.
      onOpen: [
        () => accept(earliest?.(), latest?.()),
        () => {
          if (startsNow && !field.value) {
            this.picker.setDate(new Date(), true);
            this.#proposal = field.value;
          } else if (opensAt && !this.picker.selectedDates.length) this.picker.jumpToDate(opensAt());
        },
      ],
      onClose: () => accept(),
    });
    this.#takeDays();
  }

  /** An instant. */
  get time(): number | undefined {
    const { value } = this.field;
    if (this.#set?.text === value) return this.#set.time;
    const { earliest, latest, isDay, isEnd } = this.settings;
    const chosen = this.parse(value)?.getTime() ?? Number.NaN;
    const isAccepted = chosen >= (earliest?.() ?? chosen) && chosen <= (latest?.() ?? chosen);
    if (!isAccepted) return undefined;
    if (isDay) return new Date(chosen).setHours(NOON);
    const isLastMinute = chosen === new Date(chosen).setHours(...LAST_MINUTE, 0, 0);
    return isEnd && isLastMinute ? new Date(chosen).setHours(...LAST_MINUTE, 59, 999) : chosen;
  }

  set time(time: number | undefined) {
    this.show(time === undefined ? undefined : new Date(time));
    const text = this.field.value;
    this.#set = { time, text };
    // Nobody types seconds: it's the present time, or the end of a day.
    this.#proposal = time && time % MILLISECONDS_IN_MINUTE ? text : "";
  }

  /** Reads the field for a form. */
  read = (typed: string): number | Refusal => {
    const { empty, date, dateRange } = LANG_FILE.field;
    return this.time ?? new Refusal(readDate(typed) ? dateRange : typed.trim() ? date : empty);
  };

  set isEnabled(isEnabled: boolean) {
    this.field.disabled = !isEnabled;
  }

  /**
   * A day that is picked closes the calendar, which would hide the buttons below: whoever wants another time types it, or
   * opens the calendar again. As long as nobody has set a time, the day is meant whole.
   */
  #takeDays(): void {
    const { picker, field } = this;
    let isWhole = false;
    const prepare = (event: Event) => {
      const day = pickedDay(event);
      isWhole = day !== undefined && [this.#proposal, ""].includes(field.value);
      if (day && isWhole) this.#setHours(day);
    };
    const finish = (event: Event) => {
      if (!pickedDay(event)) return;
      if (isWhole) this.#proposal = field.value;
      field.focus();
      picker.close();
    };
    for (const type of ["click", "keydown"]) picker.calendarContainer.addEventListener(type, prepare, true);
    // The library takes the day first, and lets nobody further out hear of the click.
    picker.daysContainer?.addEventListener("click", finish);
    picker.calendarContainer.addEventListener("keydown", finish);
  }

  /** The library takes them from its window. */
  #setHours(day: Date): void {
    const { hourElement, minuteElement } = this.picker;
    const { startsNow, isEnd } = this.settings;
    const now = new Date();
    const isToday = day.toDateString() === now.toDateString();
    const start = startsNow && isToday ? [now.getHours(), now.getMinutes()] : [0, 0];
    const [hours, minutes] = isEnd ? LAST_MINUTE : start;
    if (hourElement) hourElement.value = String(hours);
    if (minuteElement) minuteElement.value = String(minutes);
  }
}

function pickedDay(event: Event): Date | undefined {
  const isPicked = event.type === "click" || (event as KeyboardEvent).key === "Enter";
  const day = (event.target as Element).closest<DayElement>(".flatpickr-day:not(.flatpickr-disabled)");
  return isPicked ? day?.dateObj : undefined;
}

/** A field for a time of day. */
export class TimePicker extends WindowedField {
  /** What the code has set, which holds as long as nothing else can be read. */
  #set = 0;

  constructor(
    field: HTMLInputElement,
    /** A margin of minutes, without hours. */
    private readonly isMargin = false,
  ) {
    super(field, (typed) => readTime(isMargin ? `0:${typed}` : typed), {
      noCalendar: true,
      // The library would draw the months of a calendar that isn't there, and throw.
      monthSelectorType: "static",
      dateFormat: isMargin ? "i" : "H:i",
    });
    this.picker.calendarContainer.classList.toggle("is-margin", isMargin);
  }

  get timeOfDay(): number {
    const time = this.parse(this.field.value);
    return time ? timeOfDay(`${time.getHours()}:${time.getMinutes()}`) : this.#set;
  }

  set timeOfDay(time: number) {
    this.#set = time;
    this.show(readTime(timeOfDayText(time)));
  }

  /** Reads the field for a form. */
  read = (typed: string): number | Refusal => {
    const { time, wholeNumber, empty } = LANG_FILE.field;
    if (this.parse(typed)) return this.timeOfDay;
    if (!typed.trim()) return new Refusal(empty);
    return new Refusal(this.isMargin ? withNumbers(wholeNumber, { LOWEST: 0, HIGHEST: 59 }) : time);
  };
}
