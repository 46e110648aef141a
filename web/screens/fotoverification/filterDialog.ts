import type { Person } from "../../../src/routes/mangment/workersController.ts";
import type { PassPoint } from "../../../src/routes/passageSystemController.ts";
import { whileBusy } from "../../runtime/busy.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { ShowMessage } from "../../runtime/messages.ts";
import { loadChoices } from "../../runtime/polls.ts";
import { trunc } from "../../runtime/text.ts";
import { personChoices } from "../../widgets/choices.ts";
import { type Choice, Picker } from "../../widgets/picker.ts";
import { onChangeOptions, TreePicker } from "../../widgets/treePicker.ts";
import { createTreeObject, type TreeRecord } from "../../widgets/trees.ts";
import { applyFilter, type Filter, getFilterFromCockie, isFiltered, storeFilter } from "./filter.ts";

type List = Exclude<keyof Filter, "direction">;

const dialog = find<HTMLDialogElement>("#filter-modal");
const openButton = find(".j-filter-open");
const pickers = new Map<List, Picker>();

/** The dialog changes what is stored. That is applied once it is closed. */
export function startFilter(onApplied: () => void): void {
  markButton();
  openButton.addEventListener("click", () => dialog.showModal());
  find(".j-filter-reset", dialog).addEventListener("click", clearFilterModal);
  dialog.addEventListener("change", saveDirection);
  dialog.addEventListener("closed", () => {
    applyFilter();
    markButton();
    onApplied();
  });
  void whileBusy(openButton, GetDataForFilter);
}

/** Whoever takes over the watch has to see that not everybody is shown. */
function markButton(): void {
  const { filterBtn, filterOn } = LANG_FILE.fotoverificationPage;
  openButton.textContent = isFiltered() ? filterOn : filterBtn;
  openButton.classList.toggle("btn-primary", isFiltered());
}

async function GetDataForFilter(): Promise<void> {
  DrawDirection();
  await Promise.all([
    load("employees/all/short", DrawEmployees),
    load("objectList", DrawEntitys),
    load("departments/list?rules=none", DrawDepartments),
    load("passagePoints/list", DrawPassagePoints),
  ]);
}

/** Without records there is nothing to choose, and what was chosen stays in force. */
async function load<T>(url: string, draw: (records: T[]) => void): Promise<void> {
  draw(await loadChoices<T[]>(url, []));
}

function DrawDirection(): void {
  const wanted = getFilterFromCockie().direction ?? "all-direction";
  for (const radio of dialog.querySelectorAll<HTMLInputElement>('[name="direction"]'))
    radio.checked = radio.value === wanted;
}

function saveDirection({ target }: Event): void {
  if (target instanceof HTMLInputElement && target.name === "direction")
    storeFilter("direction", target.value);
}

function DrawEmployees(people: Person[]): void {
  drawList("employees", "#filter-employees", personChoices(people));
}

function DrawPassagePoints(points: PassPoint[]): void {
  const options = points.map(({ id, name }) => ({ id, text: trunc(name || "-"), fullText: name || "-" }));
  drawList("passPoint", "#filter-pass-point", options);
}

function drawList(name: List, field: string, options: Choice[]): void {
  connect(name, new Picker(find<HTMLSelectElement>(field), { options, onChange: () => saveChoice(name) }));
}

function DrawEntitys(zones: TreeRecord[]): void {
  drawTree("entitys", "#filter-entitys", zones);
}

function DrawDepartments(departments: TreeRecord[]): void {
  drawTree("departments", "#filter-departments", departments);
}

function drawTree(name: List, field: string, records: TreeRecord[]): void {
  const tree = createTreeObject(records);
  connect(name, new TreePicker(find<HTMLSelectElement>(field), tree, () => saveChoice(name)));
}

function connect(name: List, picker: Picker): void {
  pickers.set(name, picker);
  showStored(name, picker);
}

function showStored(name: List, picker: Picker): void {
  picker.select(getFilterFromCockie()[name] ?? []);
  if (picker instanceof TreePicker) onChangeOptions(picker);
}

function saveChoice(name: List): void {
  const picker = pickers.get(name);
  if (!picker || storeFilter(name, picker.value.join())) return;
  // The browser keeps the old cookie when the new one is too long.
  ShowMessage("error", "ERROR_VLIDATION");
  showStored(name, picker);
}

function clearFilterModal(): void {
  for (const name of ["direction", "employees", "entitys", "departments", "passPoint"] as const)
    storeFilter(name, null);
  for (const [name, picker] of pickers) showStored(name, picker);
  DrawDirection();
}
