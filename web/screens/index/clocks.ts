import { html, nothing, render } from "lit-html";
import type { SystemInfo } from "../../../src/routes/systemInfo.ts";
import type { TimeZone } from "../../../src/routes/utcTimeZones.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { askUntilOk } from "../../runtime/polls.ts";
import { SYSTEM_SETTINGS } from "../../runtime/settings.ts";
import { doorTimeOf, MILLISECONDS_IN_SECOND } from "../../runtime/time.ts";

/** Says so when the doors have another time than this browser or the server, as they have on a server in UTC. */
export async function compareClocks({ osInfo }: SystemInfo): Promise<void> {
  // Without a common zone each door has one of its own.
  if (!SYSTEM_SETTINGS?.time_zone_state?.value) return;
  const chosen = SYSTEM_SETTINGS.time_zone_value?.value;
  const zones = await askUntilOk<TimeZone[]>("utcTimeZones");
  const now = Date.now();
  const ofDoors = zones.find(({ id }) => id === chosen);
  const zoneOf = (offset: number) =>
    zones.find(({ gmtOffset }) => gmtOffset === String(offset))?.zoneName ?? "?";
  const isOther = (offset: number) => ofDoors?.gmtOffset !== String(offset);
  const browser = (doorTimeOf(now) - now) / MILLISECONDS_IN_SECOND;
  const server = osInfo.utcOffset;

  const { doorClocks, browserClock, chooseTimeZone, serverClock, setServerClock } = LANG_FILE.systemInfo;
  const notices = html`
    ${
      isOther(browser)
        ? html`<p class="notice">
            ${doorClocks} ${ofDoors?.zoneName ?? "?"}, ${browserClock} ${zoneOf(browser)}.
            <a href="/settings.html">${chooseTimeZone}</a>
          </p>`
        : nothing
    }
    ${isOther(server) ? html`<p class="notice">${serverClock} ${zoneOf(server)}. ${setServerClock}</p>` : nothing}
  `;
  render(notices, find(".j-clocks"));
}
