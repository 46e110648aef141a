import "./watchFilter.css";
import { render } from "lit-html";
import type { Person } from "../../src/routes/mangment/workersController.ts";
import { whileBusy } from "../runtime/busy.ts";
import { toggleCard } from "../runtime/cards.ts";
import { readCookie, writeCookie } from "../runtime/cookies.ts";
import { find, onClick } from "../runtime/dom.ts";
import { clearMarks, Form } from "../runtime/forms.ts";
import { LANG_FILE } from "../runtime/language.ts";
import { ShowMessage } from "../runtime/messages.ts";
import { loadChoices, Poll } from "../runtime/polls.ts";
import { doorTimeOf, MILLISECONDS_IN_DAY, MILLISECONDS_IN_SECOND } from "../runtime/time.ts";
import { personChoices } from "./choices.ts";
import { DateTimePicker } from "./datePicker.ts";
import {
  DrawPeriodFilter,
  PeriodFilterDetectKey,
  PeriodFilterEndTimeDate,
  PeriodFilterFollow,
  PeriodFilterIsRealTime,
  PeriodFilterRestoreDates,
  PeriodFilterZeroTimeDate,
  usePeriodFilter,
} from "./periodFilter.ts";
import { endOfTomorrow } from "./periods.ts";
import { Picker, SelectizeDefaultVal } from "./picker.ts";
import { type FilterParts, watchFilterFields } from "./watchFilterFields.ts";

/** A timer set to more would run out at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

interface WatchOptions extends FilterParts {
  /** The names of the cookies in which the filter is kept. */
  cookies: Record<"isRealTime" | "interval" | "from" | "to" | "persons", string>;
  /** Seconds between two answers in real time, until the user wants others. */
  interval: number;
  /** Lists what passes the filter, in a period of door times. What happens now has no end. */
  list: (fromDate: number, toDate: number | undefined) => Promise<unknown>;
  /** Lists it anew. False after a failure. */
  refresh: () => Promise<boolean>;
  /** What else is kept, by the names of its cookies. */
  kept: () => Record<string, string | boolean | null>;
  /** Takes back what else was chosen. */
  clear: () => void;
  /** In real time, saving leaves the start as the user has set it. */
  keepsStart?: boolean;
}

/** The filter of a page that shows what passes the doors: now, again and again, or in a period that has ended. */
export class WatchFilter {
  readonly persons: Picker;
  readonly #from: DateTimePicker;
  readonly #to: DateTimePicker;
  readonly #dates: Form<{ "from-date": DateTimePicker["read"]; "to-date": DateTimePicker["read"] }>;
  readonly #updates: Poll;
  #interval: number;

  constructor(
    private readonly box: HTMLElement,
    private readonly options: WatchOptions,
  ) {
    render(watchFilterFields(options), box);
    const { cookies, interval, refresh } = options;
    this.persons = new Picker(find<HTMLSelectElement>(".j-employees", box), {
      options: [everybody()],
      all: "0",
    });
    this.#from = new DateTimePicker(this.#field("from-date"), { latest: Date.now });
    this.#to = new DateTimePicker(this.#field("to-date"), {
      earliest: () => this.#from.time,
      latest: endOfTomorrow,
      isEnd: true,
    });
    this.#dates = new Form(box, { "from-date": this.#from.read, "to-date": this.#to.read });
    this.#interval = interval;
    this.#updates = new Poll(refresh, () =>
      Math.min(this.#interval * MILLISECONDS_IN_SECOND, LONGEST_TIMER_MS),
    );
    this.#switch.checked = readCookie(cookies.isRealTime) !== "false";
    this.#useInterval(this.#intervalOf(readCookie(cookies.interval)));
    this.#showMode();
    this.#setDefaultDates();
    usePeriodFilter({ from: this.#from, to: this.#to, GetParamsForFilter: () => void this.apply() });
    PeriodFilterRestoreDates(cookies.from, cookies.to);
    // In real time nothing was restored; and just before midnight, today could be taken for the last 24 hours.
    DrawPeriodFilter(PeriodFilterIsRealTime() ? undefined : PeriodFilterDetectKey());
    this.#listen();
    this.#schedule();
  }

  /** A door time. */
  get fromDate(): number {
    return doorTimeOf(this.#from.time ?? 0);
  }

  /** Reads the whole filter, and lists what passes it. */
  apply = async (): Promise<void> => {
    const dates = this.#readDates();
    if (!dates) return;
    const { "from-date": from = 0, "to-date": to } = dates;
    await this.options.list(doorTimeOf(from), to && doorTimeOf(to));
  };

  /** Nothing when a field can't be taken. A closed filter opens to show it. */
  #readDates() {
    PeriodFilterFollow("days");
    const dates = this.#dates.read();
    if (!dates && !(this.#field("from-date").value && this.#field("to-date").value))
      ShowMessage("error", "EMPTY_INPUT");
    if (dates || !this.box.matches(".card-collapsed")) return dates;
    toggleCard(find('[data-toggle="card-collapse"]', this.box));
    // Only now can the field take the focus.
    return this.#dates.read();
  }

  /** Until everybody is on offer, nobody can be chosen. */
  async loadPersons(): Promise<void> {
    const people = await loadChoices<Person[]>("employees/all/short/department/all", []);
    this.persons.setOptions([everybody(), ...personChoices(people)]);
    restoreChoice(this.persons, this.options.cookies.persons);
  }

  #listen(): void {
    this.#switch.addEventListener("change", () => void this.#restart());
    this.#intervalField.addEventListener("input", () => {
      this.#interval = this.#intervalOf(this.#intervalField.value);
      this.#schedule();
    });
    const actions = {
      ".j-filter-clear": this.#clear,
      ".j-filter-save": this.#save,
      ".j-filter-apply": this.apply,
    };
    for (const [selector, action] of Object.entries(actions))
      onClick(find(selector, this.box), (button) => whileBusy(button, action));
  }

  /** Begins anew, from the start that goes with the mode. */
  async #restart(): Promise<void> {
    this.#showMode();
    this.#setDefaultDates();
    DrawPeriodFilter();
    this.#schedule();
    await this.apply();
  }

  readonly #save = async (): Promise<void> => {
    const { cookies, kept, keepsStart } = this.options;
    if (!this.#readDates()) return;
    const isRealTime = PeriodFilterIsRealTime();
    this.#useInterval(this.#intervalOf(this.#intervalField.value));
    const isSaved = save({
      ...kept(),
      ...(this.persons.isEnabled && { [cookies.persons]: this.persons.value.join() || null }),
      [cookies.isRealTime]: isRealTime,
      [cookies.interval]: this.#interval,
      [cookies.from]: isRealTime ? null : this.#from.time,
      [cookies.to]: isRealTime ? null : this.#to.time,
    });
    if (isSaved) ShowMessage("success", "FILTER_SAVE_OK", "ok");
    else ShowMessage("error", "ERROR_VLIDATION");
    await (isRealTime && !keepsStart ? this.#restart() : this.apply());
  };

  readonly #clear = async (): Promise<void> => {
    const { cookies, interval, kept, clear } = this.options;
    clear();
    this.persons.select(["0"]);
    this.#switch.checked = true;
    this.#useInterval(interval);
    const names = [...Object.keys(kept()), ...Object.values(cookies)];
    save({ ...Object.fromEntries(names.map((name) => [name, null])), [cookies.isRealTime]: true });
    ShowMessage("success", "FILTER_CLEAR_OK", "ok");
    await this.#restart();
  };

  #schedule(): void {
    if (PeriodFilterIsRealTime()) void this.#updates.start();
    else this.#updates.stop();
  }

  /** Shows the fields of the mode. */
  #showMode(): void {
    const isRealTime = PeriodFilterIsRealTime();
    find(".j-to-date-box", this.box).hidden = isRealTime;
    this.#to.isEnabled = !isRealTime;
    clearMarks(this.#field("from-date"), this.#field("to-date"));
    this.#intervalField.disabled = !isRealTime;
    find(".j-interval-box", this.box).classList.toggle("j-interval-disabled", !isRealTime);
    find<HTMLButtonElement>(".j-filter-apply", this.box).disabled = isRealTime;
  }

  /** What happens now is listed from a start on; only the past has an end. */
  #setDefaultDates(): void {
    this.#from.time = PeriodFilterIsRealTime()
      ? PeriodFilterZeroTimeDate().getTime()
      : Date.now() - MILLISECONDS_IN_DAY;
    this.#to.time = PeriodFilterEndTimeDate().getTime();
  }

  /** Lets the field show what is in force. */
  #useInterval(seconds: number): void {
    this.#interval = seconds;
    this.#intervalField.value = String(seconds);
  }

  #intervalOf(text = ""): number {
    const seconds = Number.parseInt(text, 10);
    return seconds >= 1 ? seconds : this.options.interval;
  }

  get #intervalField(): HTMLInputElement {
    return find(".j-interval-input", this.box);
  }

  get #switch(): HTMLInputElement {
    return find('[name="real-time"]', this.box);
  }

  #field(name: "from-date" | "to-date"): HTMLInputElement {
    return find(`[name="${name}"]`, this.box);
  }
}

/** Chooses again what was saved, as far as it's still on offer, and lets the user choose. */
export function restoreChoice(picker: Picker, cookie: string): void {
  const saved = readCookie(cookie);
  if (saved && saved !== "null") picker.select(saved.split(","));
  SelectizeDefaultVal(picker);
  picker.isEnabled = true;
}

/** What is chosen; nothing while that is everything. */
export function restriction({ value, all = "" }: Picker): string[] | undefined {
  return value.length && !value.includes(all) ? value : undefined;
}

function everybody() {
  return { id: 0, text: LANG_FILE.employee.filter.all };
}

/** The text "null" stands for no value. False when the browser didn't take one of them. */
function save(values: Record<string, unknown>): boolean {
  const outcomes = Object.entries(values).map(([name, value]) => writeCookie(name, String(value ?? null)));
  return !outcomes.includes(false);
}
