/*
 * Shows the access rules of the employees page by page and lets whoever may do so have the rules
 * map built. Nothing happens before the texts are ready, as the notices and the button need them.
 * The first load and each page change go through the same loader, which keeps only the answer
 * still wanted and then redraws the pagination. Beside it a poll holds the build button back while
 * the server reports that it's busy.
 */
import "./index.css";
import type { AccessRulesPage } from "../../../src/routes/workersManagmentController.ts";
import { switchOff } from "../../runtime/busy.ts";
import { runCommand } from "../../runtime/command.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { LatestAnswer } from "../../runtime/latest.ts";
import { mayCall } from "../../runtime/menu.ts";
import { Poll } from "../../runtime/polls.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { drawPagination, type WantedPage } from "../../widgets/pagination.ts";
import { CollapsedAccesMapAll, drawEmployees, drawNotice, ShowAccesMapAll } from "./employees.ts";

const BUSY_PAUSE_MS = 500;
const LENGTH = 10;

const buildButton = find<HTMLButtonElement>("#j-build-rules-map");
const loads = new LatestAnswer();

/** What the pagination bar tells of the page that is shown. */
let shown: Parameters<typeof drawPagination>[0] = {};

document.addEventListener("lang-ready", () => {
  // Hidden unless the user's rights include the route that the button calls.
  buildButton.hidden = !mayCall("GET /workersManagment/workers/build");
  buildButton.addEventListener("click", buildRulesMap);
  find(".j-card-show-all").addEventListener("click", () => void ShowAccesMapAll());
  find(".j-card-collapsed-all").addEventListener("click", CollapsedAccesMapAll);
  // The event carries the wanted page in its detail, which the loader reads.
  document.addEventListener("page-changing", (event) => void getRulesEmployee(event));
  getStatusSync();
  drawNotice(LANG_FILE.dataTablesLanguage.sLoadingRecords);
  void getRulesEmployee();
});

/** While cards are being written the rules stay as they are. */
function getStatusSync(): void {
  const { syncProcessing, buildRulesMap } = LANG_FILE.accessMap;
  const poll = new Poll(
    async () => {
      const { ok, reply } = await QueryAjax<{ busy: boolean }>({
        url: "controller/all/sync/status/busy",
        method: "GET",
        isPoll: true,
      });
      // The round counts as failed, and the button stays as the last good answer left it.
      if (!ok) return false;
      // An answer without data counts as not busy, so the button comes back.
      const isBusy = reply.data?.busy === true;
      switchOff(buildButton, isBusy);
      buildButton.textContent = isBusy ? syncProcessing : buildRulesMap;
      return true;
    },
    () => BUSY_PAUSE_MS,
  );
  void poll.start();
}

function buildRulesMap(): void {
  void runCommand({
    url: "workersManagment/workers/build",
    method: "GET",
    button: buildButton,
    message: null,
    // Starting the page over also brings back the first page of rules.
    refresh: () => location.reload(),
  });
}

/** The first page is asked for from 1 on, the others as usual. */
async function getRulesEmployee(event?: Event): Promise<void> {
  const first: WantedPage = { page: 1, start: 1, length: LENGTH };
  const { page, start, length } = event instanceof CustomEvent ? (event.detail as WantedPage) : first;
  const isWanted = loads.open();
  const { ok, reply } = await QueryAjax<AccessRulesPage>({
    url: `workersManagment/workers/rules?start=${start}&length=${length}`,
    method: "GET",
  });
  // Another page may have been asked for during the wait. Drawing this answer then would put the
  // wrong page on the screen.
  if (!isWanted()) return;
  if (ok && reply.data) {
    drawEmployees(reply.data);
    // Here the start counts from 0, whatever was asked for: page 3 of 10 each starts at 20, and
    // page 1 at 0 though its request said 1.
    shown = { page, start: (page - 1) * length, length, recordsTotal: reply.data.recordsTotal };
    scrollTo({ top: 0, behavior: "instant" });
  } else if (!shown.recordsTotal) drawNotice(LANG_FILE.dataTablesLanguage.sLoadFailed);
  // Drawn after a failure too, so that the bar goes back to the page whose cards are still there.
  drawPagination(shown);
}
