import { html, nothing, render } from "lit-html";
import type { ListedLockPeriod } from "../../../../src/routes/employeesLockController.ts";
import type { StoredPerson } from "../../../../src/routes/mangment/workersController.ts";
import { whileBusy } from "../../../runtime/busy.ts";
import { runCommand } from "../../../runtime/command.ts";
import { isTyping, openingOf } from "../../../runtime/dialogs.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { LatestAnswer } from "../../../runtime/latest.ts";
import { mayCall } from "../../../runtime/menu.ts";
import { getRecord, QueryAjax } from "../../../runtime/requests.ts";
import { fullscreenButton, iconButton } from "../../../widgets/cells.ts";
import { orReload } from "../../../widgets/outdatedRecord.ts";
import { onRowClick } from "../../../widgets/rowClicks.ts";
import { AbsenceDialog } from "./dialog.ts";
import { type EnteredPeriod, type Period, periodsTable } from "./periods.ts";
import { openPeriodRemoval } from "./removal.ts";

type Summary = Pick<StoredPerson, "periodsLockMode" | "periodsLockModeQty">;

/** Where the two views come from. */
const views = {
  nearest: "GET /reason-lock-first-employee/:employeeId",
  all: "GET /reasons-lock-employee/:employeeId",
} as const;

const none: Summary = { periodsLockMode: [], periodsLockModeQty: 0 };

/**
 * The periods in which an employee's cards open no door: the one that matters now, or all of them. Those of a new
 * employee are kept here until the employee is saved.
 */
export class Absences {
  readonly #dialog = new AbsenceDialog();
  /** Whether the employee is still the one whose editor is open. */
  #isOpen = () => false;
  readonly #edits = new LatestAnswer();
  /** None while the employee is new. */
  #employeeId?: number;
  #isListed = false;
  #periods: readonly Period[] = [];
  #count = 0;

  constructor(private readonly box: HTMLElement) {
    onRowClick(box, this, "j-edit-btn", (period, button) => this.#edit(period, button));
    onRowClick(box, this, "j-del-btn", (period, button) => this.#delete(period, button));
  }

  rowOf(element: Element): Period | undefined {
    return this.#periods[Number(element.closest("tr")?.dataset.num)];
  }

  /** Opens without a person for a new employee. */
  open(isOpen: () => boolean, person?: StoredPerson): void {
    this.#isOpen = isOpen;
    this.#employeeId = person?.id;
    this.#isListed = !person;
    this.#show(person ?? none);
  }

  /** The periods of a new employee. Stored ones have theirs already. */
  get entered(): readonly Period[] {
    return this.#employeeId === undefined ? this.#periods : [];
  }

  #show({ periodsLockMode, periodsLockModeQty }: Summary): void {
    this.#change(periodsLockMode, periodsLockModeQty);
  }

  #change(periods: readonly Period[], count = this.#count): void {
    this.#periods = periods;
    this.#count = Math.max(count, 0);
    this.#draw();
  }

  /** Turns to a view once its periods are here. */
  async #load(isListed: boolean, button: HTMLElement): Promise<void> {
    const [id, isOpen] = [this.#employeeId, this.#isOpen];
    const url = `${isListed ? "reasons-lock-employee" : "reason-lock-first-employee"}/${id}`;
    const { ok, reply } = await whileBusy(button, () =>
      QueryAjax<Summary & { absenceTime: Period[] | null }>({ url, method: "GET" }),
    );
    if (!ok || !isOpen()) return;
    this.#isListed = isListed;
    const all = reply.data?.absenceTime ?? [];
    // The one that starts last comes first.
    if (isListed) this.#change([...all].reverse(), all.length);
    else this.#show(reply.data ?? none);
  }

  #add(): void {
    const [id, isOpen] = [this.#employeeId, this.#isOpen];
    this.#dialog.open(async (period, button, dialog) => {
      if (id === undefined) {
        if (this.#periods.some((other) => overlap(other, period)))
          this.#dialog.refuse(LANG_FILE.message.error.LOCK_MODE_ADD_ERROR_TIME_ALREADY_EXISTS);
        else {
          dialog.close();
          this.#change([period, ...this.#periods], this.#count + 1);
        }
        return;
      }
      const reply = await runCommand<ListedLockPeriod>({
        url: `reason-lock-employee/${id}`,
        method: "POST",
        data: period,
        button,
        opening: openingOf(dialog),
      });
      if (reply?.data && isOpen()) this.#change([reply.data, ...this.#periods], this.#count + 1);
    });
  }

  async #edit({ id }: Period, opener: HTMLElement): Promise<void> {
    const isOpen = this.#isOpen;
    const isLast = this.#edits.open();
    const url = `reason-lock-employee/${id}`;
    const stored = await whileBusy(opener, () => getRecord<ListedLockPeriod>(url));
    if (!stored || !isLast() || !isOpen() || isTyping()) return;
    this.#dialog.open(async (period, button, dialog) => {
      const opening = openingOf(dialog);
      const reply = await runCommand<ListedLockPeriod>({
        url,
        method: "PUT",
        data: { ...period, updatedAt: stored.updatedAt },
        button,
        opening,
        refused: orReload(opening, () => this.#load(true, opener)),
      });
      const { data } = reply ?? {};
      if (data && isOpen()) this.#change(this.#periods.map((other) => (other.id === id ? data : other)));
    }, stored);
  }

  #delete(period: Period, opener: HTMLElement): void {
    const isOpen = this.#isOpen;
    const drop = () => {
      if (isOpen())
        this.#change(
          this.#periods.filter((other) => other !== period),
          this.#count - 1,
        );
    };
    if (period.id === undefined) drop();
    else openPeriodRemoval(period, drop, () => this.#load(true, opener));
  }

  #draw(): void {
    const { edit, del, employee } = LANG_FILE;
    const texts = employee.absenceTime.table;
    const isNew = this.#employeeId === undefined;
    const canChange = mayCall(isNew ? "GET /reasons-lock" : "PUT /reason-lock-employee/:employeeId");
    const buttons = html`
      ${isNew ? nothing : iconButton("j-edit-btn", "edit", edit)} ${iconButton("j-del-btn", "trash", del)}
    `;
    const periods = this.#periods.length
      ? periodsTable(this.#periods, this.#isListed && canChange ? buttons : undefined)
      : html`<p class="absences-empty">${this.#count ? texts.allOver : texts.empty}</p>`;
    render([this.#head(isNew, canChange), periods], this.box);
  }

  #head(isNew: boolean, canChange: boolean) {
    const { title, qty, addAbsenceTimeBtn, viewAbsenceTimeBtn } = LANG_FILE.employee.absenceTime.table;
    const button = (icon: string, label: string, handle: (button: HTMLElement) => unknown) => html`
      <button
        class="btn btn-icon"
        type="button"
        aria-label=${label}
        data-tip
        @click=${({ currentTarget }: Event) => handle(currentTarget as HTMLElement)}
      >
        <i class="fe fe-${icon}"></i>
      </button>
    `;
    return html`
      <header class="card-header">
        <h2 class="card-title">${title} <span class="badge" aria-label=${qty} data-tip>${this.#count}</span></h2>
        ${this.#isListed && canChange ? button("plus", addAbsenceTimeBtn, () => this.#add()) : nothing}
        ${
          isNew || !mayCall(this.#isListed ? views.nearest : views.all)
            ? nothing
            : button(this.#isListed ? "chevron-up" : "edit", viewAbsenceTimeBtn, (toggle) =>
                this.#load(!this.#isListed, toggle),
              )
        }
        ${fullscreenButton()}
      </header>
    `;
  }
}

/** Periods that share an instant overlap. */
function overlap(one: EnteredPeriod, other: EnteredPeriod): boolean {
  return Number(one.dateFrom) <= Number(other.dateTo) && Number(other.dateFrom) <= Number(one.dateTo);
}
