/*
 * Draws the settings in groups from one table of rows and keeps them in step with the server. Each
 * row names its setting, its text and its control. Starting a row connects the control to a
 * function that stores a choice and remembers the function that shows a value. Loading goes
 * through those remembered functions, at the start as well as after a reset to the defaults.
 * Changes made from code fire no event, so the rule about the card formats is checked by hand
 * after each of them.
 */
import { html, render } from "lit-html";
import type { SettingName } from "../../../src/core/settings.ts";
import type { Settings } from "../../../src/routes/SysytemSettingsController.ts";
import { runCommand } from "../../runtime/command.ts";
import { find, onClick } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { LatestAnswer } from "../../runtime/latest.ts";
import { askUntilOk } from "../../runtime/polls.ts";
import { MILLISECONDS_IN_DAY, MILLISECONDS_IN_HOUR } from "../../runtime/time.ts";
import { controlName, pullSystemSettings, putSystemSettings } from "../../widgets/systemSettings.ts";
import { type Control, choice, number, period, timeZone } from "./controls.ts";

/**
 * The order of the entries counts, as rows are taken apart by position.
 */
type Row = [setting: SettingName, label: string, control: Control, hint?: string];

/** Cards show their number in so many forms at most. */
const MOST_FORMATS = 3;
const formats: SettingName[] = [
  "display_em_marine_format",
  "display_dallas_format",
  "display_code_format",
  "display_decimal_format",
];

const box = find<HTMLFieldSetElement>(".j-settings");
/**
 * Filled as the rows are started and read by each load, so a load must come after the start of all
 * rows.
 */
const shows = new Map<SettingName, ReturnType<Control>>();

/** Draws all settings. They can be changed once those of the server are here. */
export function startSettings(): void {
  const row = ([setting, label, _control, hint]: Row) => html`
    <div class="setting">
      <label for=${controlName(setting)}>${label}</label>
      <div><div data-setting=${setting}></div>${hint && html`<small class="form-hint">${hint}</small>`}</div>
    </div>
  `;
  const groups = settingGroups();
  render(
    groups.map((group) => html`<div class="setting-group">${group.map(row)}</div>`),
    box,
  );
  // Each control looks for its box in the page, so this has to follow the render above.
  for (const [setting, , control] of groups.flat()) start(setting, control);
  // Change events bubble, so one listener on the box covers all controls.
  box.addEventListener("change", checkDisplayFormatFlag);
  onClick(find(".j-default"), (button) =>
    runCommand({ url: "system-settings/default", method: "POST", button, refresh: getSettings }),
  );
  void getSettings();
}

/** A choice counts at once. One that the server hasn't taken doesn't stay. */
function start(setting: SettingName, control: Control): void {
  // Each setting has its own, so a choice in one doesn't outdate a pending choice in another.
  const choices = new LatestAnswer();
  const store = async (value: boolean | number) => {
    // Example: the user picks "on" and then "off" before the first answer. If "on" is refused, its
    // handler sees that it isn't the latest any more and leaves the newer choice alone.
    const isLatest = choices.open();
    if (await putSystemSettings({ [setting]: value })) return;
    const settings = isLatest() && (await pullSystemSettings());
    // Checked a second time because the user may have chosen again while the settings were being
    // fetched.
    if (!settings || !isLatest()) return;
    show(settings[setting]?.value);
    checkDisplayFormatFlag();
  };
  // The store function above uses this constant, which works because it is called only after a
  // choice by the user.
  const show = control(find(`[data-setting=${setting}]`, box), setting, store);
  shows.set(setting, show);
}

async function getSettings(): Promise<void> {
  // A disabled fieldset blocks all the controls in it, so nothing can be chosen that the coming
  // values would overwrite.
  box.disabled = true;
  const settings = await askUntilOk<Settings>("system-settings");
  for (const [setting, show] of shows) show(settings[setting]?.value);
  // Runs after all values are shown, since it counts the formats that are on.
  checkDisplayFormatFlag();
  box.disabled = false;
}

/** With three forms on, the fourth can't be switched on. */
function checkDisplayFormatFlag(): void {
  const radios = (setting: SettingName) =>
    box.querySelectorAll<HTMLInputElement>(`[name=${controlName(setting)}]`);
  // The first radio button of a pair is the one for "on", because the choice control draws it
  // first.
  const isOn = (setting: SettingName) => radios(setting)[0]?.checked;
  // With three on, both buttons of the fourth are disabled, while the three stay free so that one
  // can be switched off. With two on, none is disabled. Should the server send all four as on,
  // each can still be switched off.
  const areEnough = formats.filter(isOn).length >= MOST_FORMATS;
  for (const setting of formats)
    for (const radio of radios(setting)) radio.disabled = areEnough && !isOn(setting);
}

function settingGroups(): Row[][] {
  const texts = LANG_FILE.settings;
  const { timeZone: zone, server, maxLastEventAge } = texts;
  // One control serves many rows, as it keeps no state: each call draws its own pair of buttons.
  const onOrOff = choice(texts.on, texts.off);
  const card = "validityPeriodOfTheCardWhenAutomaticallyAdded";
  // Groups and rows appear on the page in this order. A new setting needs just a row here, as
  // drawing, storing and loading all work from this table.
  return [
    [
      ["time_zone_state", zone.state, onOrOff],
      ["time_zone_value", zone.value, timeZone],
    ],
    [
      ["tcp_server_state", server.active, onOrOff],
      ["tcp_server_port", server.port, number({ lowest: 1, highest: 65_535 })],
    ],
    [
      ["auto_add_unknown_id", texts.addCardAutomatic, onOrOff],
      [
        "idtnf_def_act_state",
        texts.defaultCardStatusWhenAutomaticallyAddingCard,
        choice(texts.active, texts.inactive),
      ],
      ["idtnf_def_period", texts[card], period(["days", "months", "years"])],
    ],
    [["idtnf_max_period", texts.validityPeriodOfTheCardMax, period(["days", "months", "years"])]],
    [
      ["access_mngr_auto_upd_state", texts.automaticSynchronizationWithTheController, onOrOff],
      ["access_mngr_auto_upd_period", texts.autoReSync, period(["days", "months"], MILLISECONDS_IN_DAY)],
      ["controller_auto_clear_after_add", texts.autoClearController, onOrOff],
      ["auto_sync_time_zone", texts.autoSyncTimeZone, onOrOff],
      ["auto_sync_identifiers", texts.autoSyncIdentifiers, onOrOff],
    ],
    [["auto_build_access_rule", texts.automaticGenerationOfEmployeeAccessCard, onOrOff]],
    [
      ["display_em_marine_format", texts.displayEmMarineFormat, onOrOff],
      ["display_dallas_format", texts.displayDallasFormat, onOrOff],
      ["display_decimal_format", texts.displayDecimalFormat, onOrOff],
      ["display_code_format", texts.displayCodeFormat, onOrOff],
    ],
    [["display_employee_sex", texts.displayEmployeeSex, onOrOff]],
    [
      [
        "max_last_event_age",
        maxLastEventAge.title,
        // That is a hundred years.
        number({ highest: 876_000, unit: MILLISECONDS_IN_HOUR, unitName: maxLastEventAge.hour }),
        maxLastEventAge.desc,
      ],
    ],
  ];
}
