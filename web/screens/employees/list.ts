/*
 * Builds the filtered table of people and wires its delete and restore buttons. Locations polls
 * for where the shown people were seen last and merges the answer into the rows, after a
 * successful poll as well as on a draw. Deletion goes through runCommand and restoration through a
 * dialog that shows the person's facts; both get a reload of the table as their refresh.
 */
import { runCommand } from "../../runtime/command.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { trunc } from "../../runtime/text.ts";
import { filteredTable } from "../../widgets/filteredTable.ts";
import { openRestoration } from "../../widgets/restoration.ts";
import { stateTint } from "../../widgets/states.ts";
import type { PagedTable } from "../../widgets/table.ts";
import { personColumns, type ShownPerson } from "./columns.ts";
import { Locations } from "./locations.ts";

const LONG = 255;

/** The people of the site, each with the place where the doors have seen them last. */
export function GetWorkers(): PagedTable<ShownPerson> {
  const { title, employees, guests, employeesRemoved, all } = LANG_FILE.employee.filter;
  const locations = new Locations();
  const people = filteredTable<ShownPerson>(
    "employees",
    { title, name: "filter-employees", choices: { employees, guests, removed: employeesRemoved, all } },
    {
      id: "employees-table",
      columns: personColumns(),
      key: ({ id }) => id,
      row: ({ id, state }) => ({ id, class: stateTint(state) }),
      // A newly loaded list doesn't hold the polled places, so the ones already known are merged
      // in here without waiting for the next poll.
      onDraw: () => locations.showIn(people),
    },
  );
  locations.follow(people);
  people.onClick("j-btn-del", ({ id }, button) => DeleteWorker(people, id, button));
  people.onClick("j-btn-restore", (person) => restore(person, () => people.reload()));
  return people;
}

function DeleteWorker(people: PagedTable<ShownPerson>, id: number, button: HTMLElement): void {
  void runCommand({
    url: `worker/${id}`,
    method: "DELETE",
    button,
    refresh: () => people.reload(),
  });
}

function restore(person: ShownPerson, refresh: () => unknown): void {
  const { employee } = LANG_FILE;
  const { title, fullName, isGuest, position, personalNumber, comment, restoreBtn } = employee.restoreModal;
  // A null value becomes an empty string. Trimming comes before the cut, so blanks at the ends
  // don't count towards the limit.
  const text = (value: string | null) => trunc(value?.trim() ?? "", LONG);
  openRestoration({
    title,
    facts: [
      [fullName, text(person.fullName)],
      [isGuest, person.isGuest ? employee.yes : employee.no],
      [position, text(person.position)],
      [personalNumber, text(person.personalNumber)],
    ],
    reasonLabel: comment,
    button: restoreBtn,
    url: `employee/restore/${person.id}`,
    refresh,
  });
}
