/*
 * Holds the pickers of the report filter, fills them from the server and tells the other code what
 * is chosen. drawLists has to run first, since loaders and getters use the pickers it creates. A
 * ListPicker can be loaded again at any time: only its newest load counts, and while chosen
 * entries wait to be confirmed, hold keeps the report buttons busy. The department goes into the
 * address of the persons list and decides whether zones and controllers can be chosen.
 */
import { EventType } from "../../../src/core/eventTypes.ts";
import type { ZoneController } from "../../../src/routes/controllers.ts";
import type { DepartmentsByParent } from "../../../src/routes/mangment/departmentsController.ts";
import type { ListedZone } from "../../../src/routes/mangment/objectsController.ts";
import type { Person } from "../../../src/routes/mangment/workersController.ts";
import { buttonLoader } from "../../runtime/busy.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { LatestAnswer } from "../../runtime/latest.ts";
import { loadChoices } from "../../runtime/polls.ts";
import { trunc } from "../../runtime/text.ts";
import { allZones, eventTypeChoices, personChoices, zoneChoices } from "../../widgets/choices.ts";
import { type Choice, Picker, SelectizeDefaultVal } from "../../widgets/picker.ts";
import { createTreeOption } from "../../widgets/treeLists.ts";
import { childrenOf } from "../../widgets/trees.ts";

/* What is chosen in the filter out of the lists of the server. */

/** A picker whose list depends on the rest of the filter. */
class ListPicker extends Picker {
  /**
   * Each picker has its own, so loading one list doesn't overtake the load of another.
   */
  readonly #answers = new LatestAnswer();

  constructor(
    selector: string,
    private readonly everything: Choice,
    onChange?: () => void,
  ) {
    const field = find<HTMLSelectElement>(selector);
    super(field, { options: [everything], all: String(everything.id), onChange });
  }

  /** The ids; none for all. */
  get chosen(): string[] {
    return this.value.filter((id) => id !== this.all);
  }

  /** What was chosen stays, as far as it's still on offer. Until that is known, nothing else can be chosen. */
  async load<T>(url: string, choicesOf: (records: T[]) => Choice[], isOnOffer = () => true): Promise<void> {
    // Opened before the wait, so that this load can tell afterwards whether a newer one has begun.
    const isWanted = this.#answers.open();
    // With nothing chosen, no new list can make the choice wrong, so the reports aren't held back.
    hold(this, this.chosen.length > 0);
    this.isEnabled = false;
    const records = await loadChoices<T[]>(url, [], isWanted);
    // An overtaken load stops here and leaves options and hold alone; the newer one releases the
    // picker at its own end.
    if (!isWanted()) return;
    this.setOptions([this.everything, ...choicesOf(records)]);
    SelectizeDefaultVal(this);
    // Asked after the wait, so it goes by the department that is chosen now, not when the load
    // began.
    this.isEnabled = isOnOffer();
    hold(this, false);
  }
}

/**
 * A set, so a picker that is held twice by overlapping loads is still freed by one release.
 */
const unsettled = new Set<ListPicker>();

/** While nobody knows whether the chosen ones are still on offer, no report can be asked for. */
function hold(picker: ListPicker, isHeld: boolean): void {
  const wasSettled = !unsettled.size;
  if (isHeld) unsettled.add(picker);
  else unsettled.delete(picker);
  const isSettled = !unsettled.size;
  // The buttons switch only when the set becomes empty or stops being so. With persons and entitys
  // both held, releasing persons changes nothing; releasing entitys then stops the loaders.
  if (isSettled === wasSettled) return;
  for (const button of document.querySelectorAll<HTMLElement>(".j-report-get"))
    buttonLoader(button, isSettled ? "stop" : "start");
}

let departments: Picker;
export let persons: ListPicker;
export let entitys: ListPicker;
export let controllers: ListPicker;
export let eventTypes: Picker;

/** Every zone there has ever been, for the figures of removed ones. */
export let globalEntitysChartInfo: ListedZone[] = [];

interface WorkingHours {
  isNightShift: boolean;
  isFlexitime: boolean;
}

/**
 * Keyed by the id as text. chosenHours looks it up that way, and a number as key would never
 * match.
 */
const hours = new Map<string, WorkingHours>();

/**
 * Creates the pickers that wait for the server with just their entry for all. The event types are
 * complete at once, as they need no request.
 */
export function drawLists(changed: { department: () => void; zones: () => void }): void {
  const all = LANG_FILE.reports.page.timesheet.filter.all;
  persons = new ListPicker(".j-employees", { id: 0, text: LANG_FILE.employee.filter.all });
  entitys = new ListPicker(".j-entitys", allZones(), changed.zones);
  controllers = new ListPicker(".j-controllers", { id: 0, text: all });
  DrawEventsTypes();
  const { selectTitle } = LANG_FILE.reports.page.timesheet.filter.departments;
  departments = new Picker(find<HTMLSelectElement>('[name="select-department"]'), {
    options: [{ id: 0, text: selectTitle }],
    all: "0",
    isSingle: true,
    onChange: changed.department,
  });
}

/**
 * 0 stands for all departments, also when the picker holds no value.
 */
export function departmentId(): number {
  return Number(departments.value[0] ?? 0);
}

/**
 * Given to load as isOnOffer, which keeps zones and controllers disabled until a department is
 * chosen.
 */
const hasDepartment = () => departmentId() > 0;

/** The hours of the chosen department; nothing while all are chosen. */
export function chosenHours(): WorkingHours | undefined {
  return hours.get(String(departmentId()));
}

export async function getDepartments(): Promise<void> {
  const tree = await loadChoices<DepartmentsByParent>("departments?rules=none", {});
  // Goes through the children of every parent, so nested departments get their hours too. One
  // without a schedule counts as having no night shift.
  for (const parentId of Object.keys(tree))
    for (const { id, schedule, isFlexitime } of childrenOf(tree, Number(parentId)))
      hours.set(String(id), {
        isNightShift: schedule?.isNightShift === true,
        isFlexitime: isFlexitime === true,
      });
  const options = createTreeOption(0, 0, tree, document.createElement("option")).map(
    ({ value, text, dataset }) => ({ id: value, text, fullText: dataset.fullText }),
  );
  const { selectTitle } = LANG_FILE.reports.page.timesheet.filter.departments;
  // The whole list is handed over, so the entry for all has to be put in front again.
  departments.setOptions([{ id: 0, text: selectTitle }, ...options]);
  departments.isEnabled = true;
}

/**
 * Both switches end up in the address: for department 5 with both on it is
 * employees/all/short/department/5?includeSubDepartments=true.
 */
export async function getEmployees(withRemoved: boolean, includeSubDepartments: boolean): Promise<void> {
  const kind = withRemoved ? "all" : "allNotRemoved";
  const query = includeSubDepartments ? "?includeSubDepartments=true" : "";
  await persons.load<Person>(`employees/${kind}/short/department/${departmentId()}${query}`, (people) =>
    personChoices(people),
  );
}

export async function getEntitys(): Promise<void> {
  await entitys.load<ListedZone>("objectList", zoneChoices, hasDepartment);
}

export async function getAllEntitys(): Promise<void> {
  // The array is replaced, not filled: importers see the new one through the binding, but a
  // reference kept from before still points to the old one.
  globalEntitysChartInfo = await loadChoices<ListedZone[]>("full/objectList", []);
}

/** Loads the controllers of the chosen zones. */
export async function getCntrls(): Promise<void> {
  // Zones 4 and 7 give controllers/shortList/4,7. With none chosen the word all is sent, so the
  // address doesn't end empty.
  const zones = entitys.chosen.join() || "all";
  // Only the name is shortened in the text of a chosen controller; the serial stays whole, so that
  // controllers with similar names can be told apart.
  const choiceOf = ({ id, name, serial }: ZoneController) => ({
    id,
    text: `${name ?? "-"} s/n[${serial}]`,
    chosenText: `${trunc(name ?? "-")} [${serial}]`,
  });
  await controllers.load<ZoneController>(
    `controllers/shortList/${zones}`,
    (listed) => listed.map(choiceOf),
    hasDepartment,
  );
}

function DrawEventsTypes(): void {
  const field = find<HTMLSelectElement>(".j-events-types");
  eventTypes = new Picker(field, { options: eventTypeChoices(), all: "all" });
  // The picker starts with a single kind of event chosen instead of all.
  eventTypes.select([EventType.EVENT_ENTER_SUCCESS]);
}
