import "./accessSettings.css";
import { html, nothing, render } from "lit-html";
import type { ListedDepartment } from "../../src/routes/mangment/departmentsController.ts";
import type { ZonesByParent } from "../../src/routes/mangment/objectsController.ts";
import { find } from "../runtime/dom.ts";
import { LANG_FILE } from "../runtime/language.ts";
import { QueryAjax } from "../runtime/requests.ts";
import {
  type Access,
  accessFields,
  DEPARTMENT,
  NO_ZONE,
  periodBox,
  type Variant,
  variants,
  type WorkZone,
} from "./accessFields.ts";
import { bitsOf } from "./periodFields.ts";
import { periodRow, periodTable, type ZonePeriod } from "./periodTable.ts";
import { createTreeOption } from "./treeLists.ts";
import { ApplyObjectListRows } from "./zoneList.ts";

/** What the editors of departments and employees send as `personalSettings`. */
type AccessRecord =
  | { accessType: "allow"; workZone: WorkZone; access: Access }
  | { accessType: "entity"; objectsSettings: ZoneSettings[] }
  | { accessType: "department" };

interface ZoneSettings {
  id: string;
  workZone: WorkZone;
  access: Access;
  /** Bit n stands for the zone's period at position n. */
  activePeriod?: string;
}

/** The stored rules, as departments and employees bring them with them. */
type StoredAccess = Pick<ListedDepartment, "accessTypeSource" | "parameters">;

interface AccessOpening {
  /** What is loaded counts only while this holds. */
  isOpen: () => boolean;
  /** The settings of an existing department or employee. */
  stored?: StoredAccess;
  /** Whether the employee has a department at first. */
  hasDepartment?: boolean;
  /** Loads what has to be there besides, such as the departments. It's asked again with the zones when either has failed. */
  before?: () => Promise<boolean>;
}

/** What stands in for the choices that need a department. */
const withoutDepartment = {
  "allow-access": "never",
  "allow-work-zone": "no",
  access: "never",
  "work-zone": "no",
};

/**
 * Says where and when the people of a department, or one employee, may pass, and where their time counts as work.
 * Each entry of the list of zones holds what was chosen for its zone.
 */
export class AccessSettings {
  readonly #variant: Variant;
  readonly #list: HTMLSelectElement;
  readonly #notice: HTMLElement;
  readonly #fields: HTMLElement;
  /** What hasn't come yet, or couldn't be loaded. */
  #missing?: "rules" | "zones";
  /** Whether the department was changed before the stored rules have come. */
  #hasMoved = false;
  /** Settles once the stored rules have come or failed to. Nobody can have changed them before. */
  arrival?: Promise<void>;

  constructor(
    private readonly box: HTMLElement,
    owner: keyof typeof variants,
  ) {
    this.#variant = variants[owner];
    render(accessFields(this.#variant), box);
    box.classList.add(`access-of-${owner}`);
    this.#list = find("[name=object-list]", box);
    this.#notice = find(".j-access-notice", box);
    this.#fields = find(".j-access-fields", box);
    box.addEventListener("change", ({ target }) => this.#change(target as HTMLInputElement));
    this.reset();
  }

  /** Shows what a new record starts with. */
  reset(): void {
    this.#showMissing(undefined);
    this.#hasMoved = false;
    this.#offerDepartment(false);
    this.#chooseDefaults();
    this.#list.value = NO_ZONE;
    this.#showZone();
  }

  /** Starts anew, and loads what there is to choose from. */
  open(opening: AccessOpening): void {
    this.reset();
    this.#offerDepartment(opening.hasDepartment === true);
    // Nobody shall take what a new record starts with for the stored rules.
    if (opening.stored)
      for (const choice of this.box.querySelectorAll<HTMLInputElement>(":checked[type=radio]"))
        choice.checked = false;
    this.#load(opening);
  }

  /** Tells whether the employee has a department now, whose rules can be followed. */
  changeDepartment(hasDepartment: boolean): void {
    this.#offerDepartment(hasDepartment);
    this.#hasMoved = this.#missing === "rules";
    if (this.#hasMoved) return;
    if (!hasDepartment)
      for (const [name, fallback] of Object.entries(withoutDepartment))
        if (this.#chosen(name) === DEPARTMENT) this.#choose(name, fallback);
    if (this.#chosen("access-type") !== "entity")
      this.#choose("access-type", hasDepartment ? DEPARTMENT : "allow");
  }

  /** Nothing while the record would replace rules that nobody has seen. The focus then goes to where it says so. */
  read(): AccessRecord | undefined {
    const accessType = this.#chosen("access-type");
    if (this.#missing === "rules" || (this.#missing && accessType === "entity")) {
      this.#notice.hidden = false;
      this.#notice.focus();
      return undefined;
    }
    if (accessType === "entity") return { accessType, objectsSettings: this.#zones().map(settingsOf) };
    if (accessType === DEPARTMENT) return { accessType };
    return {
      accessType: "allow",
      workZone: this.#chosen("allow-work-zone") as WorkZone,
      access: this.#chosen("allow-access") as Access,
    };
  }

  #chooseDefaults(): void {
    const { workZone, access } = this.#variant.start;
    this.#choose("access-type", "allow");
    this.#choose("allow-work-zone", workZone);
    this.#choose("allow-access", access);
  }

  #load(opening: AccessOpening): void {
    this.#showMissing(opening.stored ? "rules" : "zones");
    const loading = this.#ask(opening);
    this.arrival = opening.stored && loading;
  }

  async #ask(opening: AccessOpening): Promise<void> {
    const { isOpen, stored, before } = opening;
    const [{ ok, reply }, isReady] = await Promise.all([
      QueryAjax<ZonesByParent>({ url: "objects", method: "GET" }),
      before?.() ?? true,
    ]);
    if (!isOpen()) return;
    if (!ok || !isReady) {
      this.#fail(opening);
      return;
    }
    this.#drawZones(reply.data ?? {});
    if (stored) {
      this.#chooseDefaults();
      this.#fill(stored);
    }
    const wasAwaited = this.#notice.matches(":focus-within");
    this.#showMissing(undefined);
    if (this.#hasMoved) this.changeDepartment(this.#hasDepartment);
    if (wasAwaited) find("[name=access-type]:checked", this.box).focus();
  }

  /** Stored rules that aren't there yet can't be changed. */
  #showMissing(missing: "rules" | "zones" | undefined): void {
    this.#missing = missing;
    this.#fields.inert = missing === "rules";
    this.#fields.hidden = false;
    this.#notice.hidden = !this.#notice.matches(":focus-within");
    render(LANG_FILE.employee.accessLoading, this.#notice);
  }

  #fail(opening: AccessOpening): void {
    const { accessFailed, accessRetry } = LANG_FILE.employee;
    const retry = () => {
      this.#notice.focus();
      this.#load(opening);
    };
    this.#fields.hidden = this.#missing === "rules";
    this.#notice.hidden = false;
    render(
      html`<span>${accessFailed}</span> <button class="btn" type="button" @click=${retry}>${accessRetry}</button>`,
      this.#notice,
    );
  }

  #drawZones(zones: ZonesByParent): void {
    const template = document.createElement("option");
    Object.assign(template.dataset, { workZone: this.#variant.start.workZone, access: "never" });
    const noZone = find(`option[value="${NO_ZONE}"]`, this.#list);
    this.#list.replaceChildren(noZone, ...createTreeOption(0, 0, zones, template, true));
    ApplyObjectListRows(this.#list, this.#variant.rowsKey);
    this.#list.value = NO_ZONE;
    this.#showZone();
  }

  #fill({ accessTypeSource, parameters }: StoredAccess): void {
    const isFollowing = accessTypeSource === DEPARTMENT;
    this.#choose("access-type", isFollowing && !this.#hasDepartment ? "allow" : accessTypeSource);
    if (accessTypeSource === "allow") {
      const [rule] = parameters;
      this.#choose("allow-work-zone", rule?.isWorkZone ?? "no");
      this.#choose("allow-access", rule?.accessTypeSource ?? "never");
    }
    const ruleOf = new Map(parameters.map((rule) => [String(rule.entityId), rule]));
    for (const { value, dataset } of this.#zones()) {
      const { isWorkZone, accessTypeSource: access, activePeriodMask } = ruleOf.get(value) ?? {};
      if (!isWorkZone || !access) continue;
      Object.assign(dataset, { workZone: isWorkZone, access, stored: access });
      if (activePeriodMask != null) dataset.periodsActive = String(activePeriodMask);
    }
  }

  #change({ name, value }: HTMLInputElement | HTMLSelectElement): void {
    const zone = this.#zone();
    if (name === "access-type")
      for (const block of this.box.querySelectorAll<HTMLElement>("[data-access-type]"))
        block.hidden = block.dataset.accessType !== value;
    else if (name === "object-list") this.#showZone();
    else if (!zone) return;
    else if (name === "work-zone") zone.dataset.workZone = value;
    else if (name === "access") {
      zone.dataset.access = value;
      this.#showPeriods(zone);
    } else if (name === "active")
      zone.dataset.periodsActive = String(bitsOf(this.box.querySelectorAll("[name=active]")));
  }

  #showZone(): void {
    const zone = this.#zone();
    find(".j-settings-object-options", this.box).hidden = !zone;
    find(".j-zone-name", this.box).textContent = zone ? `"${zone.text.replace(/^-+/, "")}"` : "";
    if (!zone) return;
    this.#choose("work-zone", zone.dataset.workZone);
    this.#choose("access", zone.dataset.access);
  }

  #showPeriods({ dataset }: HTMLOptionElement): void {
    const isScheduled = dataset.access === "schedule";
    const periods: ZonePeriod[] = JSON.parse(dataset.periods ?? "[]");
    if (isScheduled) dataset.periodsActive ??= String(2 ** periods.length - 1);
    const mask = Number(dataset.periodsActive);
    const rows = periods.map((period, place) => periodRow(period, periodBox(mask & (1 << place))));
    render(isScheduled ? periodTable(rows) : nothing, find(".j-periods", this.box));
  }

  get #hasDepartment(): boolean {
    return !this.box.querySelector(`[value="${DEPARTMENT}"]:disabled`);
  }

  #offerDepartment(isOffered: boolean): void {
    for (const choice of this.box.querySelectorAll<HTMLInputElement>(`input[value="${DEPARTMENT}"]`))
      choice.disabled = !isOffered;
  }

  #choose(name: string, value: unknown): void {
    const choice = this.box.querySelector<HTMLInputElement>(`[name="${name}"][value="${value}"]`);
    if (!choice) return;
    choice.checked = true;
    this.#change(choice);
  }

  #chosen(name: string): string | undefined {
    return this.box.querySelector<HTMLInputElement>(`[name="${name}"]:checked`)?.value;
  }

  #zones(): HTMLOptionElement[] {
    return [...this.#list.options].filter(({ value }) => value !== NO_ZONE);
  }

  #zone(): HTMLOptionElement | undefined {
    return this.#zones().find(({ selected }) => selected);
  }
}

function settingsOf({ value, dataset }: HTMLOptionElement): ZoneSettings {
  const { workZone, access, periodsActive } = dataset;
  return {
    id: value,
    workZone: workZone as WorkZone,
    access: access as Access,
    ...(access === "schedule" && { activePeriod: periodsActive }),
  };
}
