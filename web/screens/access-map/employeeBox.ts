/*
 * Draws one employee as a box that folds out: a head with name, cards and a summary of access, and
 * below it a section for each zone. The head is rendered at once, the zones on the first opening,
 * a few at a time. Head and sections both read a rule through periodMask, so the summary and the
 * marked periods agree.
 */
import { html, nothing, render } from "lit-html";
import type { AccessRulesPage } from "../../../src/routes/workersManagmentController.ts";
import { LANG_FILE, textUnder } from "../../runtime/language.ts";
import { trunc, withNumbers } from "../../runtime/text.ts";
import { mark, periodRow, periodTable, type ZonePeriod } from "../../widgets/periodTable.ts";
import { personPhoto } from "../../widgets/person.ts";

type Employee = AccessRulesPage["accessRules"][number];
type Rule = Employee["accessRules"][number];
type Zones = AccessRulesPage["entities"];

/** How many zones are drawn before the page can do something else, such as raise a fire alarm. */
const AT_ONCE = 5;

/** Who somebody is, and which doors are open to them. The zones can be hundreds: they're drawn when it's first opened. */
export class EmployeeBox {
  readonly box = document.createElement("details");
  #isDrawn = false;

  constructor(
    private readonly employee: Employee,
    private readonly zones: Zones,
  ) {
    this.box.className = "card employee-box";
    // Covers a click on the head as well as opening by code.
    this.box.addEventListener("toggle", () => {
      if (this.box.open) void this.open();
    });
    render(head(employee, zones), this.box);
  }

  /** Resolves once all zones are drawn. */
  async open(): Promise<void> {
    this.box.open = true;
    if (this.#isDrawn) return;
    // Set before the first wait: opening the box fires "toggle", which calls this method again,
    // and the zones would be drawn twice.
    this.#isDrawn = true;
    // Rules for zones that the page didn't get are left out, as in placesText.
    const rules = this.employee.accessRules.filter(({ id }) => this.zones[id]);
    // Twelve rules come in rounds of 5, 5 and 2. Drawing ends early once the box has left the
    // page.
    for (let first = 0; first < rules.length && this.box.isConnected; first += AT_ONCE) {
      const part = document.createElement("div");
      render(
        rules.slice(first, first + AT_ONCE).map((rule) => zoneAccess(rule, this.zones)),
        part,
      );
      // Each round has its own container, because rendering into the box itself would replace the
      // head.
      this.box.append(part);
      // A timer, unlike a promise that is already resolved, lets clicks and painting have their
      // turn between rounds.
      await new Promise((resolve) => setTimeout(resolve));
    }
  }
}

function head({ props, accessRules }: Employee, zones: Zones) {
  const texts = LANG_FILE.accessMap;
  const { fullName, shortName, position, imgDist, identifiers } = props;
  const active = identifiers.filter((card) => card.active === 1).length;
  return html`
    <summary class="employee-head">
      ${personPhoto(imgDist)}
      <div>
        <div class="employee-name">${trunc(fullName ?? "")}</div>
        <div>${trunc(shortName ?? "")}</div>
        <div class="employee-position">${trunc(position ?? "")}</div>
      </div>
      <div>
        <div>${texts.cards}: ${identifiers.length} / ${active}</div>
        <div>${texts.access}: <strong>${placesText(accessRules, zones)}</strong></div>
      </div>
      ${accessRules.length ? html`<i class="fe fe-chevron-down"></i>` : nothing}
    </summary>
  `;
}

/** Where somebody may pass at all. */
function placesText(rules: readonly Rule[], zones: Zones): string {
  const open = rules.filter((rule) => zones[rule.id] && periodMask(rule) !== 0).length;
  const total = Object.keys(zones).length;
  const { nowhere, everywhere, inZones } = LANG_FILE.accessMap;
  // Comes first, so that with no zones at all 0 of 0 reads as nowhere, not everywhere.
  if (open === 0) return nowhere;
  return open === total ? everywhere : withNumbers(inZones, { COUNT: open, TOTAL: total });
}

const looks: Record<string, string> = { ever: "is-good", never: "is-bad", schedule: "is-warning" };
/** The periods that count, where that doesn't depend on the employee. */
const masks: Record<string, number> = { ever: 255, never: 0 };

/** Bit i lets the employee pass during the period at place i. */
function periodMask({ accessTypeSource, activePeriodMask }: Rule): number {
  // `??` keeps the 0 of "never", where `||` would go on to the employee's own mask. A "schedule"
  // has no entry in masks and takes that mask, or 0 without one.
  return masks[accessTypeSource ?? ""] ?? activePeriodMask ?? 0;
}

function zoneAccess(rule: Rule, zones: Zones) {
  const { name, periods = [] } = zones[rule.id] ?? {};
  const source = rule.accessTypeSource ?? "";
  // A source without a look shows "-" in a plain badge.
  const text = source in looks ? textUnder(LANG_FILE.accessMap, source) : "-";
  return html`
    <section class="zone-access">
      <h3 class="zone-name">${trunc(name || "-")} <span class="badge ${looks[source] ?? ""}">${text}</span></h3>
      ${drawPeriod(periods, periodMask(rule))}
    </section>
  `;
}

function drawPeriod(periods: readonly ZonePeriod[], mask: number) {
  // Mask 5 is binary 101: the periods at places 0 and 2 are marked as open, the one at place 1
  // isn't.
  return periodTable(periods.map((period, place) => periodRow(period, mark((mask & (1 << place)) !== 0))));
}
