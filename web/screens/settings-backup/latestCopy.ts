import type { BackupProgress } from "../../../src/routes/backupSystemController.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { LatestAnswer } from "../../runtime/latest.ts";
import { Poll } from "../../runtime/polls.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { instantText } from "../../runtime/time.ts";

const POLL_MS = 3000;

/**
 * Tells when the latest copy has failed: the server answers as soon as one has begun, and makes others by itself. What it
 * gives back follows the next one.
 */
export function watchLatestCopy(): () => Promise<void> {
  const answers = new LatestAnswer();
  const ask = async (isNews: () => boolean) => {
    const { ok, reply } = await QueryAjax<BackupProgress>({
      url: "backup/progress",
      method: "GET",
      isPoll: true,
    });
    if (!ok || !reply.data) return false;
    if (!isNews()) return true;
    draw(reply.data);
    if (reply.data.status !== "IN_PROGRESS") progress.stop();
    return true;
  };
  const progress = new Poll(
    () => ask(answers.poll()),
    () => POLL_MS,
  );
  const follow = async () => {
    void progress.start();
    await ask(answers.open());
  };
  void follow();
  return follow;
}

function draw({ status, endTime, error }: BackupProgress): void {
  const box = find(".j-failed-copy");
  box.hidden = status !== "ERROR";
  box.textContent = `${LANG_FILE.backupPage.files.failed} (${instantText(endTime)}): ${error?.message}`;
}
