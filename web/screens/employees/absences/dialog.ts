import { html } from "lit-html";
import { unsafeHTML } from "lit-html/directives/unsafe-html.js";
import type { ListedReason } from "../../../../src/routes/reasonsLockController.ts";
import { together, waitFor } from "../../../runtime/arrivals.ts";
import { openingOf } from "../../../runtime/dialogs.ts";
import { find } from "../../../runtime/dom.ts";
import { Form, focusFirstField, tellOfEmptyFields } from "../../../runtime/forms.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { mayCall } from "../../../runtime/menu.ts";
import { filled, ticked } from "../../../runtime/readers.ts";
import { QueryAjax } from "../../../runtime/requests.ts";
import { trunc } from "../../../runtime/text.ts";
import { dateText } from "../../../runtime/time.ts";
import { DateTimePicker } from "../../../widgets/datePicker.ts";
import { drawDialog } from "../../../widgets/dialog.ts";
import { checkBox, dateField } from "../../../widgets/fields.ts";
import type { EnteredPeriod, Period } from "./periods.ts";

/** Takes a period, and closes the dialog once it's done with it. */
type Take = (period: EnteredPeriod, button: HTMLElement, dialog: HTMLDialogElement) => unknown;

/** Asks when somebody is away, and why. */
export class AbsenceDialog {
  readonly #dialog: HTMLDialogElement;
  readonly #from: DateTimePicker;
  readonly #to: DateTimePicker;
  readonly #form;
  readonly #first?: Promise<void>;
  #take?: Take;
  /** The reason of the opened period. The list of all reasons may come after it. */
  #reasonId?: number | null;

  constructor() {
    const dialog = drawDialog("add-absence-time-modal", {
      title: html`<span class="j-title"></span>`,
      body: fields(),
      foot: html`<button class="btn btn-primary j-save-period" type="submit"></button>`,
      onSubmit: (button) => this.#submit(button),
    });
    this.#dialog = dialog;
    this.#from = new DateTimePicker(find("[name=valid-from]", dialog), { startsNow: true });
    this.#to = new DateTimePicker(find("[name=valid-to]", dialog), { isEnd: true });
    this.#form = new Form(dialog, {
      cause: filled,
      "valid-from": this.#from.read,
      "valid-to": this.#to.read,
      active: ticked,
      "is-include-report": ticked,
    });
    for (const event of ["input", "change"]) dialog.addEventListener(event, () => this.#showNotice());
    // Not every role that may open the page may know the reasons.
    if (mayCall("GET /reasons-lock")) this.#first = this.#loadReasons(true);
  }

  open(take: Take, period?: Period): void {
    const { modalAdd } = LANG_FILE.employee.absenceTime;
    this.#take = take;
    this.#reasonId = period?.reasonId;
    this.#form.fill({ active: period?.status, "is-include-report": period?.isIncludeReport });
    this.#showReason();
    void this.#missingReasons();
    this.#from.time = period?.dateFrom ?? undefined;
    this.#to.time = period?.dateTo ?? undefined;
    this.#showNotice();
    find(".j-title", this.#dialog).textContent = period ? modalAdd.titleEdit : modalAdd.title;
    find(".j-save-period", this.#dialog).textContent = period ? LANG_FILE.save : LANG_FILE.add;
    this.#dialog.showModal();
    focusFirstField(this.#dialog);
  }

  /** Refuses a period for what shows only once the others are known. */
  refuse(reason: string): void {
    this.#form.refuse("valid-to", reason);
  }

  async #submit(button: HTMLElement): Promise<void> {
    if (!(await waitFor(this.#missingReasons(), button, openingOf(this.#dialog)))) return;
    const typed = this.#form.read();
    if (!typed) tellOfEmptyFields(this.#dialog);
    const { "valid-from": dateFrom = 0, "valid-to": dateTo = 0 } = typed ?? {};
    if (dateTo < dateFrom) this.refuse(LANG_FILE.message.error.END_DATE_EARLY);
    if (!typed || dateTo < dateFrom) return;
    const period = {
      reasonId: Number(typed.cause),
      reasonName: this.#reasons.selectedOptions[0]?.text ?? "",
      dateFrom,
      dateTo,
      status: typed.active === true,
      isIncludeReport: typed["is-include-report"] === true,
    };
    this.#take?.(period, button, this.#dialog);
  }

  /** A period that ends at midnight covers the day before. */
  #showNotice(): void {
    find(".j-period-absence", this.#dialog).hidden = !this.#form.field("is-include-report").checked;
    const { time: from } = this.#from;
    const { time: to } = this.#to;
    const date = (time: number | undefined) => (time === undefined ? "..." : dateText(time));
    const isMidnight = to !== undefined && new Date(to).setHours(0, 0, 0, 0) === to;
    find(".j-date-from", this.#dialog).textContent = date(from);
    find(".j-date-to", this.#dialog).textContent = date(isMidnight ? to - 1 : to);
  }

  /** Asks again for what hasn't come at first. */
  readonly #missingReasons = together(async () => {
    await this.#first;
    if (!this.#reasons.options.length) await this.#loadReasons(false);
  });

  async #loadReasons(isQuiet: boolean): Promise<void> {
    const { ok, reply } = await QueryAjax<ListedReason[]>({ url: "reasons-lock", method: "GET", isQuiet });
    const reasons = (ok && reply.data) || [];
    const options = reasons.map(({ id, fullTitel }) => new Option(trunc(fullTitel ?? ""), String(id)));
    this.#reasons.replaceChildren(...options);
    find(".j-no-reasons", this.#dialog).hidden = !ok || options.length > 0;
    this.#showReason();
  }

  get #reasons(): HTMLSelectElement {
    return this.#form.field("cause");
  }

  #showReason(): void {
    this.#reasons.value = String(this.#reasonId ?? this.#reasons.options[0]?.value ?? "");
  }
}

function fields() {
  const { cause, validFrom, validTo, modalAdd } = LANG_FILE.employee.absenceTime;
  return html`
    <div class="form-rows">
      <label>
        <span class="form-label required">${cause}</span>
        <select class="form-select" name="cause"></select>
        <small class="form-hint j-no-reasons" hidden>${modalAdd.noReasons}</small>
      </label>
      <div class="field-pair">${dateField("valid-from", validFrom, true)} ${dateField("valid-to", validTo, true)}</div>
      <div class="field-pair">${checkBox("active", modalAdd.active)} ${checkBox("is-include-report", modalAdd.isIncludeReport)}</div>
      <div class="notice j-period-absence">${unsafeHTML(modalAdd.alertBox)}</div>
    </div>
  `;
}
