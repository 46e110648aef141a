import type { SyncStatus } from "../../../src/routes/controllerSynchronisation.ts";
import { buttonLoader } from "../../runtime/busy.ts";
import { find } from "../../runtime/dom.ts";
import { LatestAnswer } from "../../runtime/latest.ts";
import { Poll } from "../../runtime/polls.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { chosenIds, drawStatusSync } from "./controllers.ts";

const PAUSE_MS = 250;

const startButton = find<HTMLButtonElement>(".j-sync-start");
const bar = find(".sync-progress");

let isStarting = false;
const answers = new LatestAnswer();

/** Follows the writes of all cards, for as long as the page is open. */
export function getStatusSync(): void {
  const poll = new Poll(
    async () => {
      const isNews = answers.poll();
      const { ok, reply } = await QueryAjax<SyncStatus[]>({
        url: "controller/all/sync/status",
        method: "GET",
        isPoll: true,
      });
      if (!ok) return false;
      if (!isNews()) return true;
      drawStatusSync(reply.data ?? []);
      globalSyncProcessingStatus(reply.data ?? []);
      return true;
    },
    () => PAUSE_MS,
  );
  void poll.start();
}

/** Only controllers that can be reached count, and only once something was to be written into them. */
function globalSyncProcessingStatus(statuses: readonly SyncStatus[]): void {
  const runs = statuses
    .filter(({ status, process }) => status === "ONLINE" && process.syncIdentifiers.map.length)
    .map(({ process }) => process.syncIdentifiers.status);
  const done = runs.filter((run) => run === "DONE").length;
  const percent = runs.length ? Math.ceil((done / runs.length) * 100) : 0;
  const isAtRest =
    runs.every((run) => run === "IDLE") || runs.every((run) => run === "DONE" || run === "ERROR");

  startButton.disabled = false;
  if (!isStarting) buttonLoader(startButton, isAtRest ? "stop" : "start");
  const content = find(".progress-bar", bar);
  const look = percent === 100 ? "bg-success" : "progress-bar-striped progress-bar-animated";
  content.className = `progress-bar ${look}`;
  content.style.width = `${percent}%`;
  content.textContent = `${percent}%`;
  bar.ariaValueNow = String(done);
  bar.ariaValueMax = String(runs.length);
}

/** Has all cards written into the chosen controllers. How far that has got tells when the button is free again. */
export async function syncStart(): Promise<void> {
  isStarting = true;
  buttonLoader(startButton, "start");
  const data = { controller_id: chosenIds() };
  await QueryAjax({ url: "workersManagment/workers/sync", method: "PUT", data });
  isStarting = false;
  // What was asked before knows nothing of it.
  answers.end();
}
