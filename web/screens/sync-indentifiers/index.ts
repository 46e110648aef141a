/*
 * Starts the page for writing cards into controllers: it connects the controls, loads the zones,
 * draws their boxes and then follows the status. Clicks inside the boxes are caught on the element
 * around all zones and lead to the history or to the pending changes.
 */
import "./index.css";
import type { ZonesByParent } from "../../../src/routes/mangment/objectsController.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { askUntilOk } from "../../runtime/polls.ts";
import { showActions, startActions } from "./actions.ts";
import { chooseAll, controllerOf, createBoxObjects, drawNotice } from "./controllers.ts";
import { ShowSyncHistory, startHistory } from "./history.ts";
import { getStatusSync, syncStart } from "./progress.ts";

// The steps below read the language texts, so they wait for this event.
document.addEventListener("lang-ready", async () => {
  startActions();
  startHistory();
  connectControls();
  drawNotice(LANG_FILE.dataTablesLanguage.sLoadingRecords);
  createBoxObjects(await askUntilOk<ZonesByParent>("objects", { nothing: {} }));
  // Only now are there boxes to tick.
  for (const button of document.querySelectorAll<HTMLButtonElement>(".j-check-all, .j-uncheck-all"))
    button.disabled = false;
  // Comes last, because statuses are drawn only into boxes that exist.
  getStatusSync();
});

function connectControls(): void {
  find(".j-history-all").addEventListener("click", () => void ShowSyncHistory("all"));
  find(".j-check-all").addEventListener("click", () => chooseAll(true));
  find(".j-uncheck-all").addEventListener("click", () => chooseAll(false));
  find(".j-sync-start").addEventListener("click", () => void syncStart());
  // Connected before any box exists, which works because the listener sits on their container.
  find(".j-sync-zones").addEventListener("click", ({ target }) => {
    const button = (target as Element).closest<HTMLElement>(".j-btn-history, .j-btn-actions");
    const controller = button && controllerOf(button);
    if (!controller) return;
    if (button.matches(".j-btn-history")) void ShowSyncHistory(controller);
    else void showActions(controller.id);
  });
}
