import "./schedule.css";
import { html, render } from "lit-html";
import type { SettingValues } from "../../src/core/settings.ts";
import type { Settings } from "../../src/routes/SysytemSettingsController.ts";
import { find } from "../runtime/dom.ts";
import { LANG_FILE } from "../runtime/language.ts";
import { LatestAnswer } from "../runtime/latest.ts";
import { QueryAjax } from "../runtime/requests.ts";
import { pullSystemSettings, putSystemSettings } from "./systemSettings.ts";

interface ScheduleOptions {
  /** The name of the radio buttons. */
  name: string;
  schedule: "backup_system_schedule" | "dbmaint_schedule";
  state: "backup_system_state" | "dbmaint_state";
  /** Where the server tells whether a text is a schedule. */
  validation: string;
  /** What is chosen is stored without a message. */
  isQuiet?: boolean;
}

/** Never, and the schedules on offer. After them comes one that the user writes. */
const presets = ["", "0 */12 * * *", "0 0 * * *", "0 0 * * 0", "0 0 1 * *"];
const OWN = presets.length;

/** When the server does something by itself. A choice counts at once. */
export class Schedule {
  /** A schedule is stored only if it has been checked as the form shows it now. */
  readonly #checks = new LatestAnswer();

  constructor(
    private readonly box: HTMLElement,
    private readonly options: ScheduleOptions,
  ) {
    render(this.#template(), box);
  }

  /** Shows what the server has. From now on it can be changed. */
  show(settings: Settings): void {
    find<HTMLFieldSetElement>("fieldset", this.box).disabled = false;
    const { schedule, state } = this.options;
    const stored = settings[state]?.value === "ACTIVE" ? String(settings[schedule]?.value ?? "") : "";
    const preset = presets.indexOf(stored);
    const choice = preset < 0 ? OWN : preset;
    this.#own = stored;
    find<HTMLInputElement>(`[value="${choice}"]`, this.box).checked = true;
    this.#ownBox.hidden = choice !== OWN;
  }

  async #choose(choice: number): Promise<void> {
    this.#ownBox.hidden = choice !== OWN;
    // It begins as the one in force: a look at it changes nothing.
    if (choice === OWN) return;
    const isChosen = this.#checks.open();
    const schedule = presets[choice] ?? "";
    this.#own = schedule;
    if (await this.#store(schedule, this.options.isQuiet)) return;
    // What hasn't been stored doesn't stay chosen.
    const settings = isChosen() && (await pullSystemSettings());
    if (settings && isChosen()) this.show(settings);
  }

  async #storeOwn(): Promise<void> {
    const isShown = this.#checks.open();
    const schedule = this.#own;
    const { ok, reply } = await QueryAjax<boolean>({
      url: this.options.validation,
      method: "PUT",
      data: { schedule },
    });
    if (!ok || !isShown()) return;
    const isSchedule = reply.data === true;
    find(".field-problem", this.box).hidden = isSchedule;
    if (isSchedule) void this.#store(schedule, true);
  }

  #store(schedule: string, isQuiet = false): Promise<boolean> {
    const { options } = this;
    const values: SettingValues = schedule
      ? { [options.schedule]: schedule, [options.state]: "ACTIVE" }
      : { [options.state]: "DISACTIVE" };
    return putSystemSettings(values, isQuiet ? { message: null } : {});
  }

  get #ownBox(): HTMLElement {
    return find(".j-own-schedule", this.box);
  }

  get #ownFields(): HTMLInputElement[] {
    return [...this.#ownBox.querySelectorAll("input")];
  }

  get #own(): string {
    return this.#ownFields.map(({ value }) => value.trim()).join(" ");
  }

  set #own(schedule: string) {
    const parts = schedule.split(/\s+/);
    for (const [place, field] of this.#ownFields.entries()) field.value = parts[place] ?? "";
    find(".field-problem", this.box).hidden = schedule !== "";
  }

  #template() {
    const texts = LANG_FILE.backupPage.settings;
    const { disabled, every12Hours, onceDay, onceWeek, onceMonth, ownVersion, form } = texts;
    const choice = (text: string, value: number) => html`
      <label class="form-check">
        <input
          class="form-check-input"
          type="radio"
          name=${this.options.name}
          value=${value}
          @change=${() => this.#choose(value)}
        />
        <span class="form-check-label">${text}</span>
      </label>
    `;
    const part = (name: string, label: string, hint = "") => html`
      <label>
        <span class="form-label">${label}</span>
        <input class="form-control" name=${name} autocomplete="off" />
        <small class="form-hint">${hint}</small>
      </label>
    `;
    return html`
      <fieldset class="schedule" disabled>
        <legend class="form-label">${texts.startTime}</legend>
        ${[disabled, every12Hours, onceDay, onceWeek, onceMonth, ownVersion].map(choice)}
        <div class="j-own-schedule" hidden @input=${() => this.#storeOwn()}>
          <div class="schedule-own">
            ${part("minute", form.minute, form.minuteComment)} ${part("hour", form.hour)}
            ${part("day", form.day)} ${part("month", form.month)}
            ${part("day-week", form.dayWeek, form.dayWeekComment)}
          </div>
          <small class="field-problem" role="status" hidden>${texts.invalid}</small>
        </div>
      </fieldset>
    `;
  }
}
