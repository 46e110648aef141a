import { toggleCard } from "../runtime/cards.ts";
import { trunc } from "../runtime/text.ts";
import { childrenOf, type ParentMap, type TreeRecord, withoutBranch } from "./trees.ts";
import { FitSelectOptionsText } from "./zoneList.ts";

const NAME_LENGTH = 70;

/** What zones and departments bring with them to their options. */
interface ListedRecord extends TreeRecord {
  periods?: unknown;
  schedule?: { isNightShift?: boolean };
  isFlexitime?: boolean;
}

/** The options of a parent's whole subtree, indented, each a copy of the template. */
export function createTreeOption(
  parentId: number,
  level: number,
  map: ParentMap<ListedRecord> | undefined,
  template: HTMLOptionElement,
  withPeriods = false,
  withSchedule = false,
): HTMLOptionElement[] {
  return childrenOf(map, parentId).flatMap((record) => {
    const option = template.cloneNode() as HTMLOptionElement;
    const indent = "-".repeat(level);
    const name = record.name ?? "";
    option.value = String(record.id);
    option.textContent = indent + trunc(name, NAME_LENGTH);
    option.dataset.fullText = indent + name;
    if (withPeriods) option.dataset.periods = JSON.stringify(record.periods ?? []);
    if (withSchedule) {
      const { schedule, isFlexitime } = record;
      option.dataset.schedule = JSON.stringify({ isNightShift: schedule?.isNightShift, isFlexitime });
    }
    return [option, ...createTreeOption(record.id, level + 1, map, template, withPeriods, withSchedule)];
  });
}

/** Cuts the texts of a list of parents to its width, whenever it's about to be read. */
export function startParentList(list: HTMLSelectElement): void {
  const fit = () => FitSelectOptionsText(list);
  for (const event of ["mousedown", "focus"]) list.addEventListener(event, fit);
  addEventListener("resize", fit);
}

/**
 * Offers what a record can stand below: anything but itself and what hangs below it. "-" is the top of the tree. What was
 * chosen stays.
 */
export function offerParents(list: HTMLSelectElement, tree: ParentMap<ListedRecord>, id?: number): void {
  const offered = id ? withoutBranch(tree, id) : tree;
  const options = createTreeOption(0, 0, offered, document.createElement("option"));
  const { value } = list;
  list.replaceChildren(new Option("-", "0"), ...options);
  list.value = value;
}

/** A nested list with an item for each child, copied from the first item of the template. */
export function createTree(
  parentId: number,
  map: ParentMap<TreeRecord> | undefined,
  template: Element,
): Element | undefined {
  const children = childrenOf(map, parentId);
  const sample = template.firstElementChild;
  if (!children.length || !sample) return undefined;
  const list = template.cloneNode() as Element;
  for (const { id } of children) {
    const item = sample.cloneNode(true) as HTMLElement;
    item.id = String(id);
    item.dataset.id = String(id);
    item.append(createTree(id, map, template) ?? "");
    list.append(item);
  }
  return list;
}

/** Opens the collapsed cards within the card of the clicked button, each as a click on it would. */
export function ShowCardAll(button: HTMLElement): void {
  for (const card of cardOf(button).querySelectorAll(".parent-ul .card-collapsed"))
    for (const toggle of ["card-collapse", "card-department-collapse"])
      card.querySelector<HTMLElement>(`[data-toggle="${toggle}"]`)?.click();
}

export function CollapsedCardAll(button: HTMLElement): void {
  for (const card of cardOf(button).querySelectorAll(".card:not(.card-collapsed)")) {
    const toggle = card.querySelector('[data-toggle$="collapse"]');
    if (toggle) toggleCard(toggle);
  }
}

function cardOf(button: HTMLElement): ParentNode {
  return button.closest(".card") ?? document;
}
