/*
 * Shows the employees' boxes in two columns, or a notice in their place, and opens or closes all
 * of them. The boxes of the last drawing are kept for that. Opening runs on over many turns, so
 * drawing anew and closing all both end it through `openings`.
 */
import { html, render } from "lit-html";
import type { AccessRulesPage } from "../../../src/routes/workersManagmentController.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { LatestAnswer } from "../../runtime/latest.ts";
import { EmployeeBox } from "./employeeBox.ts";

const openings = new LatestAnswer();

let boxes: readonly EmployeeBox[] = [];

/** Lists them in two columns, by turns. */
export function drawEmployees({ accessRules, entities }: AccessRulesPage): void {
  openings.end();
  boxes = accessRules.map((employee) => new EmployeeBox(employee, entities));
  // Places 0, 2, 4 go left and 1, 3, 5 right; the empty array drops the others.
  const column = (side: number) => boxes.flatMap(({ box }, place) => (place % 2 === side ? box : []));
  const columns = html`
    <div class="j-num-col-1">${column(0)}</div>
    <div class="j-num-col-2">${column(1)}</div>
  `;
  if (boxes.length) draw(columns);
  else drawNotice(LANG_FILE.dataTablesLanguage.sEmptyTable);
}

/** Says why there is nobody. */
export function drawNotice(text: string): void {
  draw(html`<p class="list-notice">${text}</p>`);
}

function draw(content: unknown): void {
  render(content, find(".j-employees-box"));
}

/** Opens one box after another, until the user wants something else. */
export async function ShowAccesMapAll(): Promise<void> {
  const isWanted = openings.open();
  for (const employee of boxes) {
    // Asked anew before each box, since the user may have acted while the last one was drawn.
    if (!isWanted()) return;
    await employee.open();
  }
}

export function CollapsedAccesMapAll(): void {
  openings.end();
  // The zones stay in the closed boxes and aren't drawn again.
  for (const { box } of boxes) box.open = false;
}
