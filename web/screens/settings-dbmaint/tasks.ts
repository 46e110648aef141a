/*
 * Draws a card for each journal with its limit and a clean-up button, and wires the button that
 * runs the whole maintenance. Limits are stored before any clean-up starts, because the start
 * requests don't carry them. Everything stays locked until the caller hands over the settings
 * through the returned function. The state of the runs is followed by a watcher that is asked
 * again after a full run was requested.
 */
import { html, render } from "lit-html";
import type { Settings } from "../../../src/routes/SysytemSettingsController.ts";
import { switchOff, whileBusy } from "../../runtime/busy.ts";
import { runCommand } from "../../runtime/command.ts";
import { find, onClick } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { NumberSetting } from "../../widgets/numberSetting.ts";
import { controlName } from "../../widgets/systemSettings.ts";
import { watchRuns } from "./status.ts";

/** A clean-up is answered once it's done. */
const CLEANUP_TIMEOUT_MS = 3_600_000;

const MOST_RECORDS = 1_000_000_000;

/** The journals that grow for ever unless they are cut back, with the routes that do it. */
const journals = [
  ["rotation_log_size", "rotationLog", "rotationLogSize", "rotlog"],
  ["rotation_evnt_size", "rotationEvnt", "rotationEvntSize", "rotevnt"],
  ["rotation_pass_size", "rotationPass", "rotationPassSize", "rotpass"],
  ["rotation_sync_size", "rotationSyncLog", "rotationSyncLogSize", "rotsync"],
] as const;

/** Draws the journals, and gives back what shows their limits. Without these nothing can be cleaned. */
export function startTasks(): (settings: Settings) => void {
  const texts = LANG_FILE.backupPage.DbMaint;
  const box = find(".j-journals");
  const card = ([setting, title, label, route]: (typeof journals)[number]) => html`
    <div class="journal">
      <h3>${texts[title]}</h3>
      <div>
        <label class="form-label" for=${controlName(setting)}>${texts[label]}</label>
        <div data-setting=${setting}></div>
      </div>
      <button class="btn j-start-${route}" type="button">${texts.rotationBtn}</button>
    </div>
  `;
  // The cards must be in the page before the loop below, which looks up the field and the button
  // of each.
  render(journals.map(card), box);
  const limits = journals.map(([setting, , , route]) => {
    const limit = new NumberSetting(find(`[data-setting=${setting}]`, box), setting, {
      highest: MOST_RECORDS,
    });
    onClick(find(`.j-start-${route}`, box), (button) => whileBusy(button, () => clean(route, limit)));
    return [setting, limit] as const;
  });
  const refreshStatus = watchRuns();
  const button = find<HTMLButtonElement>(".j-start-all");
  button.addEventListener("click", () =>
    whileBusy(button, async () => {
      // The limits are saved one after another, and the first that fails ends it: no run is
      // started, but those saved before it stay saved.
      for (const [, limit] of limits) if (!(await limit.save())) return;
      await runCommand({ url: "dbmaint/forceStart", method: "POST" });
      await refreshStatus();
    }),
  );
  // The button for all tasks is looked up outside the box, so it is switched off separately.
  const wait = (isWaiting: boolean) => {
    box.inert = isWaiting;
    switchOff(button, isWaiting);
  };
  wait(true);
  return (settings) => {
    // The fields are filled before they are unlocked, so no save can start from a field that has
    // no stored value yet.
    for (const [setting, limit] of limits) limit.show(Number(settings[setting]?.value));
    wait(false);
  };
}

/** Cleans up with the limit that the field shows. */
async function clean(route: string, limit: NumberSetting): Promise<void> {
  // A limit that couldn't be saved stops the clean-up, which would otherwise run with another
  // limit than the one on the screen.
  if (!(await limit.save())) return;
  const url = `dbmaint/${route}/start`;
  await runCommand({ url, method: "POST", timeout: CLEANUP_TIMEOUT_MS, isUrgent: true });
}
