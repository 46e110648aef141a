/*
 * Draws a picker for an owner, a paged table of persons and buttons to restore and to copy, all in
 * one box. The markup is drawn first, and the widgets are then built on elements found in it.
 * Clicks in the table are caught on the box, traced back to a record and answered by changing that
 * record in the table.
 */
import { html, render } from "lit-html";
import { copyText } from "../../runtime/copying.ts";
import { find } from "../../runtime/dom.ts";
import { changeText, iconButton } from "../cells.ts";
import { person } from "../person.ts";
import { Picker } from "../picker.ts";
import { openRestoration } from "../restoration.ts";
import { PagedTable } from "../table.ts";

interface Person {
  id: number;
  name: string;
  location?: string;
}

/** A list of persons from the route "people", one of whom can be chosen. */
export function drawPeople(box: HTMLElement): void {
  render(
    html`
      <label class="form-label" for="owner">Owner</label>
      <select id="owner"></select>
      <div id="people"></div>
      <div id="change">${changeText("EMPLOYEE_ADD_OK")}</div>
      <button id="restore" class="btn" type="button">Restore</button>
      <button id="copy" class="btn" type="button">Copy</button>
    `,
    box,
  );
  const options = [
    { id: 0, text: "No", picture: null },
    { id: 1, text: "Anna Berg", picture: "/uploads/employees-avatar/1.png" },
    { id: 2, text: "Carla Eck", picture: null },
  ];
  // The id 0 is a number above, but the picker takes it here as the text "0".
  new Picker(find<HTMLSelectElement>("#owner", box), { options, all: "0", isSingle: true });

  const table = new PagedTable<Person>(find("#people", box), {
    url: "people",
    key: ({ id }) => id,
    columns: [
      { name: "name", title: "Name", cell: ({ id, name }) => person(name, `/uploads/people/${id}.png`) },
      { name: "location", title: "Location", cell: ({ location = "-" }) => location },
      {
        name: "options",
        title: "Options",
        isSortable: false,
        // The class j-del is what the click listener on the box looks for.
        cell: () => iconButton("j-del", "trash", "Delete"),
      },
    ],
  });
  // One listener on the box also serves rows that are drawn later. A click may land on the icon
  // inside the button, hence closest.
  box.addEventListener("click", ({ target }) => {
    const clicked = (target as Element).closest(".j-del");
    const chosen = clicked && table.rowOf(clicked);
    // The row is marked, not removed: "Hall" becomes "Hallgone", and a row without a location,
    // shown as "-", becomes "gone". Rows are compared by identity, and the chosen one is replaced
    // by a copy.
    if (chosen)
      table.change((row) => (row === chosen ? { ...row, location: `${row.location ?? ""}gone` } : row));
  });
  find("#restore", box).addEventListener("click", () =>
    openRestoration({
      title: "Restoration",
      facts: [
        ["Full name", "Anna Berg"],
        ["Job title", ""],
      ],
      reasonLabel: "The reason",
      button: "Restore",
      url: "person/1/restore",
      refresh: () => table.reload(),
    }),
  );
  // The button holds only text, so the target is the button itself, and its label gives way to the
  // outcome.
  find("#copy", box).addEventListener("click", ({ target }) => {
    (target as HTMLElement).textContent = copyText("a key") ? "Copied" : "Not copied";
  });
}
