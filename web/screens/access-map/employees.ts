import { html, render } from "lit-html";
import type { AccessRulesPage } from "../../../src/routes/workersManagmentController.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { LatestAnswer } from "../../runtime/latest.ts";
import { EmployeeCard } from "./employeeCard.ts";

const openings = new LatestAnswer();

let cards: readonly EmployeeCard[] = [];

/** Lists them in two columns, by turns. */
export function drawEmployees({ accessRules, entities }: AccessRulesPage): void {
  openings.end();
  cards = accessRules.map((employee) => new EmployeeCard(employee, entities));
  const column = (side: number) => cards.flatMap(({ box }, place) => (place % 2 === side ? box : []));
  const columns = html`
    <div class="j-num-col-1">${column(0)}</div>
    <div class="j-num-col-2">${column(1)}</div>
  `;
  if (cards.length) draw(columns);
  else drawNotice(LANG_FILE.dataTablesLanguage.sEmptyTable);
}

/** Says why there is nobody. */
export function drawNotice(text: string): void {
  draw(html`<p class="access-notice">${text}</p>`);
}

function draw(content: unknown): void {
  render(content, find(".j-employees-box"));
}

/** Opens one card after another, until the user wants something else. */
export async function ShowAccesMapAll(): Promise<void> {
  const isWanted = openings.open();
  for (const card of cards) {
    if (!isWanted()) return;
    await card.open();
  }
}

export function CollapsedAccesMapAll(): void {
  openings.end();
  for (const { box } of cards) box.open = false;
}
