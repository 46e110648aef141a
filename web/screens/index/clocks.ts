import { html, render } from "lit-html";
import type { TimeZone } from "../../../src/routes/utcTimeZones.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { askUntilOk } from "../../runtime/polls.ts";
import { SYSTEM_SETTINGS } from "../../runtime/settings.ts";
import { doorTimeOf, MILLISECONDS_IN_SECOND } from "../../runtime/time.ts";

/** Says so when the doors have another time than this browser, as they have on a server in UTC. */
export async function compareClocks(): Promise<void> {
  // Without a common zone each door has one of its own.
  if (!SYSTEM_SETTINGS?.time_zone_state?.value) return;
  const chosen = SYSTEM_SETTINGS.time_zone_value?.value;
  const zones = await askUntilOk<TimeZone[]>("utcTimeZones");
  const now = Date.now();
  const offset = String((doorTimeOf(now) - now) / MILLISECONDS_IN_SECOND);
  const ofDoors = zones.find(({ id }) => id === chosen);
  if (ofDoors?.gmtOffset === offset) return;

  const ofBrowser = zones.find(({ gmtOffset }) => gmtOffset === offset);
  const { doorClocks, browserClock, chooseTimeZone } = LANG_FILE.systemInfo;
  const box = find(".j-clocks");
  render(
    html`
      ${doorClocks} ${ofDoors?.zoneName ?? "?"}, ${browserClock} ${ofBrowser?.zoneName ?? "?"}.
      <a href="/settings.html">${chooseTimeZone}</a>
    `,
    box,
  );
  box.hidden = false;
}
