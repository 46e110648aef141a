/*
 * Adds two histories to the people table: the changes made to a person's record, and the journal
 * of that person's movements. Both HistoryView objects are built once and share the page's one
 * view, where the editor is shown too. A click on a row's button opens the matching history with
 * an address built from that person's id and a heading that carries the full name.
 */
import { html } from "lit-html";
import type { AccessJournalRow } from "../../../src/routes/controllerEvents.ts";
import type { PersonHistoryEntry } from "../../../src/routes/mangment/workersController.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { EventsTableColumns, eventRow } from "../../widgets/eventColumns.ts";
import { changeColumns, HistoryView } from "../../widgets/historyView.ts";
import type { PagedTable } from "../../widgets/table.ts";
import type { ShownPerson } from "./columns.ts";
import { view } from "./page.ts";

/** What was changed about a person, and through which doors the person went. */
export function startHistories(people: PagedTable<ShownPerson>): void {
  const changes = new HistoryView<PersonHistoryEntry>(view, "changes", {
    title: LANG_FILE.employee.updateHistory.table.title,
    columns: Object.values(changeColumns(LANG_FILE.employee.updateHistory.table)),
    // The entry object serves as its own key, so two entries with equal contents still count as
    // two.
    key: (entry) => entry,
  });
  const movements = new HistoryView<AccessJournalRow>(view, "movements", {
    title: LANG_FILE.employee.movingHistory.title,
    columns: EventsTableColumns(),
    key: ({ id }) => id,
    row: eventRow,
    length: 100,
    hasSearch: false,
    isJournal: true,
    savedAs: "employees.movements",
  });
  const heading = ({ fullName }: ShownPerson) =>
    html`<h1 class="page-title">${LANG_FILE.employee.updateHistory.title} ${fullName}</h1>`;
  people.onClick("j-history-update", (person, button) =>
    changes.open(button, `employee/history/${person.id}`, heading(person)),
  );
  people.onClick("j-history-moving", (person, button) =>
    movements.open(button, `employee/movements/${person.id}`, heading(person)),
  );
}
