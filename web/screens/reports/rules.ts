/*
 * Keeps the choices in the report filter consistent with each other. Changes bubble up to one
 * listener on the filter box, while the choice of pay has a listener of its own; the handlers then
 * hide, untick, disable or reset what no longer fits. The working hours of the chosen department
 * decide which kinds of lines a timesheet may have. Setting a field from code fires no change
 * event, so a handler that alters another choice also has to carry out what follows from it.
 */
import { find } from "../../runtime/dom.ts";
import { moneyText, startMoneyField } from "../../widgets/money.ts";
import { chosen, isIncludeSubDepartments } from "./filter.ts";
import { chosenHours, controllers, departmentId, entitys, getCntrls, getEmployees } from "./lists.ts";
import { compareWithFilter } from "./shown.ts";
import { offer, withdraw } from "./ticks.ts";
import { showOrHideDateInTableReport } from "./timesheet.ts";

/* Which choices go together. */

const DEFAULT_RATE = moneyText(0);

/** What only the working hours of a department tell. */
const violations = ["imperfections", "overhours", "lateness", "early-departures"];

const box = find(".j-param-filter");
const tariff = find<HTMLSelectElement>('[name="tariff-select"]', box);
const rate = find<HTMLInputElement>('[name="tariff-currency-input"]', box);

export function startRules(): void {
  startMoneyField(rate);
  tariff.addEventListener("change", InitInputmaskTariff);
  box.addEventListener("change", ({ target }) => {
    const { name } = target as HTMLInputElement;
    if (name === "work-zone") changeWorkZone();
    if (name === "lunch-time") changeLunchTime();
    if (name === "include-del-persons" || name === "include-sub-departments") void loadPersons();
  });
}

/** A department of its own brings its working hours with it, and a choice of zones. */
export function showOrHideDateReportType(): void {
  const hasDepartment = departmentId() > 0;
  find<HTMLInputElement>('[name="include-sub-departments"]', box).disabled = !hasDepartment;
  find<HTMLButtonElement>('[data-type="chart-by-range"]').disabled = !hasDepartment;
  enable("lunch-time", hasDepartment);
  // Without a department the zones and controllers go back to all, because their pickers are
  // locked below and the user couldn't undo a narrower choice.
  if (!hasDepartment) {
    for (const picker of [entitys, controllers]) picker.select([picker.all ?? ""]);
    void loadControllers();
    withdraw(violations);
  } else {
    const { isNightShift, isFlexitime } = chosenHours() ?? {};
    offer(violations, !isFlexitime);
    // With night shifts the tick goes as well, since a hidden one would still count.
    if (isNightShift) withdraw(["floating"]);
    else offer(["floating"], true);
  }
  for (const picker of [entitys, controllers]) picker.isEnabled = hasDepartment;
  showOrHideDateReportTypeTariff();
  void loadPersons();
}

export async function loadPersons(): Promise<void> {
  await getEmployees(chosen("include-del-persons") === "yes", isIncludeSubDepartments(box));
  // The filter is compared only once the list has arrived, because the choice of people is part of
  // what the figures were made from.
  compareWithFilter();
}

export async function loadControllers(): Promise<void> {
  await getCntrls();
  compareWithFilter();
}

function showOrHideDateReportTypeTariff(): void {
  const { isNightShift, isFlexitime } = chosenHours() ?? {};
  if (tariff.value === "0") withdraw(["tariff-stricly", "tariff-floating"]);
  else {
    // Both are offered first and one is taken back after that; the other way round it would
    // reappear. With "2" and a night shift only "tariff-stricly" stays.
    offer(["tariff-stricly", "tariff-floating"], true);
    if (tariff.value === "3" || isNightShift || isFlexitime) withdraw(["tariff-floating"]);
  }
  showOrHideDateInTableReport();
}

function InitInputmaskTariff(): void {
  showOrHideDateReportTypeTariff();
  rate.value = DEFAULT_RATE;
  rate.hidden = tariff.value !== "1";
}

/** Lunch is taken off only where all zones count, and zones have rates only where the work zones do. */
function changeWorkZone(): void {
  const isCounted = chosen("work-zone") === "yes";
  if (isCounted) choose("lunch-time", "no");
  enable("lunch-time", !isCounted);
  offerZoneRates(isCounted);
  showOrHideDateInTableReport();
}

function changeLunchTime(): void {
  const isCounted = chosen("lunch-time") === "yes";
  if (isCounted) {
    choose("work-zone", "no");
    offerZoneRates(false);
  }
  enable("work-zone", !isCounted);
}

function offerZoneRates(isOffered: boolean): void {
  find<HTMLOptionElement>('[value="3"]', tariff).disabled = !isOffered;
  if (isOffered || tariff.value !== "3") return;
  // With "3" chosen but no longer on offer, the choice falls to "0", which also withdraws the
  // lines about pay and hides the rate.
  tariff.value = "0";
  InitInputmaskTariff();
}

function choose(name: string, value: string): void {
  find<HTMLInputElement>(`[name="${name}"][value="${value}"]`, box).checked = true;
}

function enable(name: string, isEnabled: boolean): void {
  for (const radio of box.querySelectorAll<HTMLInputElement>(`[name="${name}"]`)) radio.disabled = !isEnabled;
}
