import "flatpickr/dist/flatpickr.css";
import "./windowedField.css";
import flatpickr from "flatpickr";
import { clearMarks } from "../runtime/forms.ts";

/** As a popover a window isn't cut off where a dialog ends. */
const show: flatpickr.Options.Hook = (_dates, _text, { calendarContainer }) => {
  calendarContainer.popover = "manual";
  calendarContainer.showPopover();
};

/** Above its field a window hides nothing of what comes next. Where there is no room it goes below, or else beside it. */
function place({ _input, calendarContainer }: flatpickr.Instance): void {
  const { top, right, bottom, left } = _input.getBoundingClientRect();
  const { offsetWidth: width, offsetHeight: height, style } = calendarContainer;
  const { clientWidth, clientHeight } = document.documentElement;
  const within = (start: number, length: number, room: number) => Math.max(0, Math.min(start, room - length));
  const isAbove = top >= height;
  const isBeside = !isAbove && bottom + height > clientHeight;
  const side = right + width > clientWidth ? left - width : right;
  style.left = `${scrollX + within(isBeside ? side : left, width, clientWidth)}px`;
  style.top = `${scrollY + within(isAbove ? top - height : bottom, height, clientHeight)}px`;
}

const hide: flatpickr.Options.Hook = (_dates, _text, { calendarContainer }) => {
  calendarContainer.popover = null;
};

// What is typed into a window counts once it loses the focus. That would be too late for a click elsewhere: by then the
// library has set the window from the field.
document.addEventListener(
  "pointerdown",
  ({ target }) => {
    const { activeElement } = document;
    if (activeElement !== target && activeElement?.closest(".flatpickr-time"))
      (activeElement as HTMLElement).blur();
  },
  { capture: true },
);

/**
 * A field with a window above it. What counts is the text of the field: the window follows it while it's typed, and
 * writes into it. What can't be taken as a whole stays there. The field raises `change` when the user changes it, not when
 * the code does.
 */
export abstract class WindowedField {
  protected readonly picker: flatpickr.Instance;
  /** The library empties the field when it can't read it. */
  #text = "";

  constructor(
    protected readonly field: HTMLInputElement,
    protected readonly parse: (typed: string) => Date | undefined,
    { onOpen = [], onClose = [], ...options }: flatpickr.Options.Options,
  ) {
    field.addEventListener("keydown", (event) => this.#finish(event));
    field.addEventListener("keydown", (event) => this.#leaveWindow(event));
    field.addEventListener("input", (event) => {
      if (event.isTrusted) this.#follow();
      // The library also raises it after it has emptied the field, and when the user leaves it without a correction.
      else if (!this.picker.isOpen) event.stopPropagation();
    });
    const keepText = () => this.#keepText();
    this.picker = flatpickr(field, {
      enableTime: true,
      time_24hr: true,
      allowInput: true,
      disableMobile: true,
      // While it moved into its place it would take the click on the field beside it, and another day than the one meant.
      animate: false,
      appendTo: field.closest("dialog") ?? undefined,
      parseDate: (text) => parse(text) ?? new Date(Number.NaN),
      errorHandler: () => {},
      onValueUpdate: keepText,
      position: place,
      onOpen: [show, ...[onOpen].flat()],
      onClose: [hide, ...[onClose].flat(), keepText],
      ...options,
    });
    // The library would tell of it 300 ms later, when the form may have been sent.
    this.picker._debouncedChange = () => field.dispatchEvent(new Event("change", { bubbles: true }));
    this.picker.timeContainer?.addEventListener("keydown", (event) => this.#finish(event), { capture: true });
    this.picker.calendarContainer.addEventListener("blur", (event) => this.#keepWrongDigits(event), {
      capture: true,
    });
  }

  /** Shows what the code sets. */
  protected show(date: Date | undefined): void {
    clearMarks(this.field);
    this.picker.setDate(date ?? [], false);
    this.#text = this.field.value;
  }

  /** Takes at Enter what was typed. From the field the key goes on to the form; the library would drop it. */
  #finish(event: KeyboardEvent): void {
    const { field, picker } = this;
    if (event.key !== "Enter") return;
    event.stopImmediatePropagation();
    if (event.target !== field) event.preventDefault();
    field.focus();
    picker.setDate(field.value, true);
    picker.close();
  }

  /** The key would close the dialog below, with all that was typed there. */
  #leaveWindow(event: KeyboardEvent): void {
    if (event.key !== "Escape" || !this.picker.isOpen) return;
    event.preventDefault();
    this.picker.close();
  }

  #follow(): void {
    const { picker, field, parse } = this;
    const date = parse(field.value);
    this.#text = field.value;
    picker.selectedDates = date ? [date] : [];
    picker.latestSelectedDateObj = date;
    this.#keepText();
    if (!date) return;
    picker._setHoursFromDate(date);
    picker.jumpToDate(date);
  }

  #keepText(): void {
    const { field, picker } = this;
    const [chosen] = picker.selectedDates;
    if (chosen) this.#text = field.value;
    else field.value = this.#text;
    // Hours alone make no date of what is none.
    if (picker.timeContainer && picker.daysContainer)
      picker.timeContainer.inert = !chosen && this.#text !== "";
  }

  /** The library would make 01:00 of 25 hours. They go into the field as they are, where they're refused. */
  #keepWrongDigits(event: FocusEvent): void {
    const { hourElement, minuteElement } = this.picker;
    const digits = [hourElement, minuteElement].filter((one) => one?.checkVisibility()) as HTMLInputElement[];
    // Those that are typed behind others, such as the arrow keys have set, take their place.
    for (const one of digits) one.value = one.value.slice(-2);
    if (digits.every(({ value, max }) => value && Number(value) <= Number(max))) return;
    event.stopPropagation();
    const time = digits.map(({ value }) => value).join(":");
    this.#text = this.field.value = this.field.value.replace(/\d*:?\d*$/, time);
  }
}
