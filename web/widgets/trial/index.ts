/* A page that only the tests build: it tries what no page of the system uses yet. */
import { render } from "lit-html";
import { ShowMessage } from "../../runtime/messages.ts";
import { drowIdentifierCart } from "../cardDisplay.ts";
import { drawPagination, type WantedPage } from "../pagination.ts";
import { Picker } from "../picker.ts";
import { createTree, createTreeOption } from "../treeLists.ts";
import { TreePicker } from "../treePicker.ts";
import { createTreeObject } from "../trees.ts";
import { askForWord } from "../typedConfirmation.ts";
import { ApplyObjectListRows, FitSelectOptionsText } from "../zoneList.ts";
import { drawAccess } from "./access.ts";
import { drawEntry } from "./entry.ts";
import { drawPeople } from "./people.ts";
import { drawSteps } from "./steps.ts";

/**
 * The second name is markup, which a widget must show as plain text. The third runs to 288
 * characters and hangs below Office, so it tries long names and nesting at once.
 */
const zones = () => [
  { id: 1, name: "Office" },
  { id: 2, name: "<img src=x onerror=alert(1)>" },
  { id: 3, name: `Archive ${"of old papers ".repeat(20)}`, parentId: 1 },
];

// All the drawing waits for this event; a page on which it isn't sent stays empty.
document.addEventListener("lang-ready", () => {
  // "?persons=5000" makes 5000 persons, no parameter makes 100, and a text that is no number makes
  // none.
  const count = Number(new URLSearchParams(location.search).get("persons") ?? 100);
  const persons = Array.from({ length: count }, (_, place) => ({
    id: place + 1,
    text: `Person ${String(place + 1).padStart(5, "0")}`,
    picture: `/uploads/employees-avatar/${place + 1}.png`,
  }));
  // The ids of the persons start at 1, so "-1" can't meet one of them.
  new Picker(find("#persons"), { options: [{ id: "-1", text: "All" }, ...persons], all: "-1" });

  new TreePicker(find("#zones"), createTreeObject(zones()));
  // A second call of zones, because createTreeObject keeps and changes the records it gets, and
  // the two trees shouldn't share them. Here objectTree holds zones 1 and 2 under 0, and zone 3
  // under 1.
  const { objectTree } = createTreeObject(zones());
  const list = find<HTMLSelectElement>("#zone-list");
  list.append(...createTreeOption(0, 0, objectTree, document.createElement("option")));
  ApplyObjectListRows(list, "trial.objectListRows");
  FitSelectOptionsText(list);
  const tree = find("#tree");
  // Without the fallback, a missing tree would be inserted as the word "null" or "undefined".
  tree.replaceWith(createTree(0, objectTree, tree) ?? "");

  drawEntry(find("#entry"));
  render([drowIdentifierCart("0A1B2C"), drowIdentifierCart(null)], find("#cards"));

  drawSteps(find("#steps"));
  drawAccess(find("#access"));
  drawPeople(find("#persons-list"));

  drawPagination({ page: 2, start: 10, recordsTotal: 57 });
  // Closes the circle: the wanted page is drawn as the current one. The total comes after the
  // spread, so it stays 57 whatever the event carries.
  document.addEventListener("page-changing", (event) => {
    const { detail } = event as CustomEvent<WantedPage>;
    drawPagination({ ...detail, recordsTotal: 57 });
  });

  const dialog = find<HTMLDialogElement>("#removal");
  find("#remove").addEventListener("click", () => {
    // Called at each opening, as it empties the field and disables the button again; a word typed
    // last time doesn't count.
    askForWord(find("#word"), find("#confirm"), "DELETE");
    dialog.showModal();
  });
  find("#confirm").addEventListener("click", () => {
    ShowMessage("success", "CONVERTER_DELETE_OK", "ok");
    dialog.close();
  });
});

/**
 * The cast takes null out of the type, so the page must hold an element for each selector used
 * here.
 */
function find<T extends HTMLElement = HTMLInputElement>(selector: string): T {
  return document.querySelector(selector) as T;
}
