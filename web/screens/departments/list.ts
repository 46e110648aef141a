/*
 * Draws the tree of departments and loads the members of a card when it's opened. A click loads
 * first and unfolds afterwards, so the card doesn't open empty. Whichever way the members are
 * asked for, the requests share a few turns, which limits how many run at once. A set of cards
 * still waiting lets the user call off an opening by collapsing everything.
 */
import { html, render } from "lit-html";
import type { DepartmentsByParent } from "../../../src/routes/mangment/departmentsController.ts";
import type { Person } from "../../../src/routes/mangment/workersController.ts";
import { Turns } from "../../../src/utils/turns.ts";
import { whileBusy } from "../../runtime/busy.ts";
import { toggleCard } from "../../runtime/cards.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { getList } from "../../runtime/requests.ts";
import { trunc } from "../../runtime/text.ts";
import { person } from "../../widgets/person.ts";
import { RecordTree } from "../../widgets/recordTree.ts";
import { scheduleLines } from "./schedule.ts";

export type Department = DepartmentsByParent[number][number];

const LONGEST_COMMENT = 255;

/** Hundreds of requests at once would hold up the server, which also polls the doors. */
const AT_ONCE = 4;
const turns = new Turns();

/** The departments of the site, each with its working hours and, once it's opened, with its members. */
export function listDepartments(): RecordTree<Department> {
  const { departmentSchedule, departmentEmployees } = LANG_FILE.departments.added;
  const box = find(".j-departments-list");
  const departments = new RecordTree<Department>(box, {
    list: "departments?rules=none",
    record: "department",
    // With a comment the title reads like "Name (comment)", both parts cut to their length.
    title: ({ name, comment }) => (comment ? `${trunc(name)} (${trunc(comment, LONGEST_COMMENT)})` : name),
    body: ({ schedule }) => html`
      <h4>${departmentSchedule}</h4>
      ${scheduleLines(schedule)}
      <h4>${departmentEmployees}</h4>
      <div class="member-tags j-members"></div>
    `,
    addBelow: LANG_FILE.addChildDepartments,
    toggle: "card-department-collapse",
    // A draw can bring cards that are open already and whose members no click will fetch, so
    // they're asked for here.
    onDraw: () => {
      for (const toggle of box.querySelectorAll(`.card:not(.card-collapsed) > .card-header > .j-toggle`))
        void showMembers(Number(toggle.closest("li")?.dataset.id), toggle);
    },
  });
  /** The cards whose members are still to come. */
  const opening = new Set<Element>();
  // Forgets the cards still waiting. Otherwise they would unfold one by one after everything was
  // collapsed.
  find(".j-card-collapsed-all", box).addEventListener("click", () => opening.clear());
  departments.onClick("j-toggle", ({ id }, toggle) => {
    // Closing needs no data, so it happens at once.
    if (toggle.ariaExpanded === "true") toggleCard(toggle);
    else
      void whileBusy(toggle, async () => {
        opening.add(toggle);
        const isShown = await showMembers(id, toggle);
        // delete tells whether the card was still in the set. After a collapse of all it's false
        // and the card stays shut, though its members are filled in; a failed load leaves it shut
        // too.
        if (opening.delete(toggle) && isShown) toggleCard(toggle);
      });
  });
  return departments;
}

/** A department always has the same turn, so that its latest answer comes last. */
async function showMembers(id: number, toggle: Element): Promise<boolean> {
  // The remainder picks one of four turns: departments 5 and 9 share turn 1 and wait for each
  // other, while 6 has turn 2 and can run beside them.
  const members = await turns.take(id % AT_ONCE, () =>
    getList<Person>(`employees/allNotRemoved/short/department/${id}`),
  );
  // Looked up after the wait, as a redraw may have changed the card in the meantime.
  const box = toggle.closest(".card")?.querySelector<HTMLElement>(".j-members");
  if (members && box) render(memberTags(members), box);
  // Tells whether the members came, not whether there are some: an empty department gives true.
  return members !== undefined;
}

function memberTags(members: Person[]) {
  const { empty } = LANG_FILE.departments.added.employees;
  // An empty department says so, which sets it apart from a card whose members haven't been
  // loaded.
  if (!members.length) return html`<span class="member-tag">${empty}</span>`;
  return members.map(
    ({ fullName, imgDist }) => html`<span class="member-tag">${person(fullName, imgDist)}</span>`,
  );
}
