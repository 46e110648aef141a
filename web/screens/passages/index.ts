/*
 * Connects the filter of the passages report with the loading of its figures. Once the texts are
 * there, it draws the report without data, sets up the filter with a zone picker and a switch for
 * confirmed passages, and restores what the cookies hold. The first request waits until persons
 * and zones are loaded. The callbacks given to the filter turn the fields into parameters, say
 * what is to be kept, and reset the fields together with the typed start values.
 */
import "./index.css";
import type { ListedZone } from "../../../src/routes/mangment/objectsController.ts";
import { whileBusy } from "../../runtime/busy.ts";
import { readCookie } from "../../runtime/cookies.ts";
import { find, onClick } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { loadChoices } from "../../runtime/polls.ts";
import { allZones, zoneChoices } from "../../widgets/choices.ts";
import { Picker } from "../../widgets/picker.ts";
import { restoreChoice, restriction, WatchFilter } from "../../widgets/watchFilter.ts";
import { watchChoice, watchSwitch } from "../../widgets/watchFilterFields.ts";
import { clearBeginValues } from "./beginValues.ts";
import { drawReport, expandedZones, loadReport, refreshReport } from "./report.ts";

const ZONES = "passagesSelectedZones";
const EXPANDED = "passagesExpandedZones";
const CONFIRMED = "passagesConfirmedPassages";

document.addEventListener("lang-ready", async () => {
  drawReport();
  const { report, confirmedPassages } = LANG_FILE.passagesPage;
  const { entitys } = LANG_FILE.reports.page.timesheet.filter;
  const filter = new WatchFilter(find(".j-filter"), {
    cookies: {
      isRealTime: "passagesIsWatchInRealTime",
      interval: "passagesRealTimeInterval",
      from: "passagesInputFromDate",
      to: "passagesInputToDate",
      persons: "passagesSelectedEmployees",
    },
    interval: 10,
    switches: watchSwitch("confirmed-passages", confirmedPassages, "", readCookie(CONFIRMED) === "true"),
    choices: watchChoice("zones", entitys, "j-zones"),
    applyText: report.recalculate,
    applyName: "j-passages-recalculate",
    // `zones` and `confirmed` are constants declared further down, so this callback and the next
    // ones would throw if they ran before that.
    list: (fromDate, toDate) =>
      loadReport({
        fromDate,
        toDate,
        selectedPersons: restriction(filter.persons),
        selectedZones: restriction(zones),
        confirmedPassages: confirmed.checked || undefined,
      }),
    refresh: refreshReport,
    // While the picker isn't enabled, the former cookie value is passed on instead of its choice,
    // so that the stored zones aren't lost.
    kept: () => ({
      [ZONES]: zones.isEnabled ? (restriction(zones)?.join() ?? null) : (readCookie(ZONES) ?? null),
      [EXPANDED]: [...expandedZones].join() || null,
      [CONFIRMED]: confirmed.checked,
    }),
    clear: () => {
      zones.select(["-1"]);
      confirmed.checked = false;
      expandedZones.clear();
      clearBeginValues();
    },
    keepsStart: true,
  });
  const confirmed = find<HTMLInputElement>('[name="confirmed-passages"]');
  const zones = new Picker(find<HTMLSelectElement>(".j-zones"), { options: [allZones()], all: "-1" });
  const expanded = readCookie(EXPANDED);
  // The keys stay texts, as keyOf in report.ts makes them: "3,7" expands "3" and "7".
  if (expanded && expanded !== "null") for (const key of expanded.split(",")) expandedZones.add(key);
  onClick(find(".j-refresh"), (button) => whileBusy(button, filter.apply));
  await Promise.all([filter.loadPersons(), loadZones(zones)]);
  await filter.apply();
});

async function loadZones(picker: Picker): Promise<void> {
  const listed = await loadChoices<ListedZone[]>("objectList", []);
  // The options go in first, so that the stored choice has something to refer to.
  picker.setOptions([allZones(), ...zoneChoices(listed)]);
  restoreChoice(picker, ZONES);
}
