/*
 * The boxes of a period: `active` switches it on, and seven named `day…` choose the days of the week, Monday first.
 * They may stand in a table row or in any other box of their own.
 */

/** One bit for each day, the lowest for Monday. */
export function daysOf(period: Element): number {
  return bitsOf(dayBoxes(period));
}

/** The first box gives the lowest bit. */
export function bitsOf(boxes: Iterable<HTMLInputElement>): number {
  return Array.from(boxes).reduce((bits, box, place) => bits | (Number(box.checked) << place), 0);
}

export function showDays(period: Element, days: number, isActive: boolean): void {
  for (const [place, box] of dayBoxes(period).entries()) {
    box.checked = (days & (1 << place)) !== 0;
    box.disabled = !isActive;
  }
}

/** Without a period there are no days, and a new one takes all of them. */
export function checkedBox(active: HTMLInputElement, period: Element): void {
  for (const box of dayBoxes(period)) {
    box.checked = active.checked;
    box.disabled = !active.checked;
  }
}

function dayBoxes(period: Element): HTMLInputElement[] {
  return [...period.querySelectorAll<HTMLInputElement>('[name^="day"]')];
}
