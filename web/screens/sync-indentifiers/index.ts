import "./index.css";
import type { ZonesByParent } from "../../../src/routes/mangment/objectsController.ts";
import { find } from "../../runtime/dom.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { showActions, startActions } from "./actions.ts";
import { chooseAll, controllerOf, createBoxObjects } from "./cards.ts";
import { ShowSyncHistory, startHistory } from "./history.ts";
import { getStatusSync, syncStart } from "./progress.ts";

document.addEventListener("lang-ready", async () => {
  startActions();
  startHistory();
  connectControls();
  const { ok, reply } = await QueryAjax<ZonesByParent>({ url: "objects", method: "GET" });
  if (!ok) return;
  createBoxObjects(reply.data);
  getStatusSync();
});

function connectControls(): void {
  const historyButton = find(".j-history-all");
  historyButton.addEventListener("click", () => void ShowSyncHistory("all", historyButton));
  find(".j-check-all").addEventListener("click", () => chooseAll(true));
  find(".j-uncheck-all").addEventListener("click", () => chooseAll(false));
  find(".j-sync-start").addEventListener("click", () => void syncStart());
  find(".j-sync-zones").addEventListener("click", ({ target }) => {
    const button = (target as Element).closest<HTMLElement>(".j-btn-history, .j-btn-actions");
    const controller = button && controllerOf(button);
    if (!controller) return;
    if (button.matches(".j-btn-history")) void ShowSyncHistory(controller, button);
    else void showActions(controller.id, button);
  });
}
