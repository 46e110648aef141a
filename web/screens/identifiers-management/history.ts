/*
 * Sets up one history view for cards and returns the function that fills it for a given card. The
 * set-up runs once, when the texts are there; afterwards a click passes its card and button to the
 * returned function, which asks for that card's entries and puts its number into the heading.
 */
import { html } from "lit-html";
import type { CardHistoryEntry, ListedCard } from "../../../src/routes/mangment/identifiersController.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { getIdentifierNumberAllFormat } from "../../widgets/cardNumbers.ts";
import { EditorView } from "../../widgets/editorView.ts";
import { changeColumns, HistoryView } from "../../widgets/historyView.ts";
import { person } from "../../widgets/person.ts";

/** What was done to a card, by whom, and who had it then. Gives what opens the history of a card. */
export function startHistory() {
  const { table } = LANG_FILE.identifiersManagement.history;
  const { time, user, action } = changeColumns(table);
  const history = new HistoryView<CardHistoryEntry>(new EditorView(), "history", {
    title: table.title,
    columns: [
      time,
      user,
      {
        name: "employeeId",
        title: table.owner,
        // An entry from a time when nobody had the card has no employee id and leaves the cell
        // empty. The employee object itself must be there even then, since it's taken apart before
        // the check.
        cell: ({ employee: { id, fullName, avatar } }) => (id ? person(fullName, avatar) : ""),
      },
      action,
    ],
    key: ({ id }) => id,
  });
  // All cards share the view made above, so opening another card's history needs no new columns or
  // editor.
  return ({ id, number }: ListedCard, button: HTMLElement) =>
    history.open(button, `identifier/history/${id}`, heading(number));
}

function heading(number: string) {
  const { EM_MARINE, DECIMAL, DALLAS, CODE } = getIdentifierNumberAllFormat(number);
  return html`
    <h1 class="page-title">${LANG_FILE.identifiersManagement.history.title}: ${EM_MARINE}</h1>
    <p class="card-forms"><span>${DECIMAL}</span> <span>${DALLAS}</span> <span>${CODE}</span></p>
  `;
}
