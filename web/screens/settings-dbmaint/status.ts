/*
 * Asks the server for the state of the maintenance and draws the run in progress and the last
 * finished one. The same request serves the poll and the refresh that callers trigger, and each
 * answer is drawn only if it is still news. Whether a run is in progress is kept between answers,
 * as it sets the pause before the next question.
 */
import { html, nothing, render } from "lit-html";
import type { MaintenanceStatus } from "../../../src/routes/dbMaintenanceController.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE, textUnder } from "../../runtime/language.ts";
import { LatestAnswer } from "../../runtime/latest.ts";
import { Poll } from "../../runtime/polls.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { instantText } from "../../runtime/time.ts";

const RUNNING_PAUSE_MS = 5000;
/** The page goes on asking, to notice a scheduled run. */
const IDLE_PAUSE_MS = 60_000;

type Run = NonNullable<MaintenanceStatus["lastRun"]>;

/** Follows the runs of the maintenance. What it gives back asks at once. */
export function watchRuns(): () => Promise<void> {
  const answers = new LatestAnswer();
  // Written by each answer that is drawn and read when the poll wants its pause: 5 seconds during
  // a run, 60 otherwise. A failed request leaves it as it was.
  let isRunning = false;
  const ask = async (isNews: () => boolean, isPoll = false) => {
    const { ok, reply } = await QueryAjax<MaintenanceStatus>({
      url: "dbmaint/status",
      method: "GET",
      isPoll,
    });
    if (!ok || !reply.data) return false;
    // An outdated answer still counts as a success for the poll. It just must not draw over a
    // newer one.
    if (!isNews()) return true;
    isRunning = reply.data.inProgress;
    draw(reply.data);
    return true;
  };
  const status = new Poll(
    () => ask(answers.poll(), true),
    () => (isRunning ? RUNNING_PAUSE_MS : IDLE_PAUSE_MS),
  );
  // The question comes before the start of the poll, so the poll begins with a fresh idea of
  // whether a run is in progress.
  const refresh = async () => {
    await ask(answers.open());
    void status.start();
  };
  void refresh();
  return refresh;
}

function draw({ current, lastRun }: MaintenanceStatus): void {
  const texts = LANG_FILE.backupPage.DbMaint;
  const running =
    current &&
    html`<div>
      <span class="dot is-warning"></span>${texts.inProgress}: ${stageText(current.stage)}
      (${instantText(current.startTime)}, ${DbmaintRunBy(current.user)})
    </div>`;
  // "Never" is shown only if there is neither a last run nor a current one. During the very first
  // run this part stays empty.
  const last = lastRun
    ? finished(lastRun)
    : current
      ? nothing
      : html`<div><span class="dot"></span>${texts.lastRunNever}</div>`;
  render([running, last], find(".j-dbmaint-status"));
}

function finished({ startTime, endTime, user, results }: Run) {
  // One failed task turns the dot bad. A run without results counts as good, since every() is true
  // for an empty list.
  const isGood = results.every(({ ok }) => ok);
  const { lastRun } = LANG_FILE.backupPage.DbMaint;
  return html`
    <div>
      <span class="dot ${isGood ? "is-good" : "is-bad"}"></span>${lastRun}:
      ${instantText(startTime)} - ${instantText(endTime)} (${DbmaintRunBy(user)})
    </div>
    <ul class="task-results">
      ${results.map((result) => html`<li class=${result.ok ? "" : "is-bad"}>${resultText(result)}</li>`)}
    </ul>
  `;
}

function resultText({ task, ok, status, message }: Run["results"][number]): string {
  const { taskOk, taskNothing, taskError } = LANG_FILE.backupPage.DbMaint;
  // Failure is checked first, so ERROR_NOT_FOUND reads as "nothing to do" only when the server has
  // marked the task as ok.
  if (!ok) return `${stageText(task)}: ${taskError} - ${message}`;
  return `${stageText(task)}: ${status === "ERROR_NOT_FOUND" ? taskNothing : taskOk}`;
}

/** The texts of the tasks, by their names at the server. */
const stages = {
  WAIT_BACKUP: "stageWaitBackup",
  ROTATION_SYSTEM_LOG: "rotationLog",
  ROTATION_CONTROLLER_EVENTS: "rotationEvnt",
  ROTATION_PASSES: "rotationPass",
  ROTATION_SYNC_LOG: "rotationSyncLog",
} as const;

function stageText(stage: string): string {
  // Two look-ups in a row: ROTATION_PASSES leads to rotationPass, and that to its text. A stage
  // without a text is shown under its raw name.
  return textUnder(LANG_FILE.backupPage.DbMaint, textUnder(stages, stage)) ?? stage;
}

function DbmaintRunBy(user: string): string {
  const { lastRunScheduled, lastRunBy } = LANG_FILE.backupPage.DbMaint;
  return user === "core" ? lastRunScheduled : `${lastRunBy} ${user}`;
}
