import { readCookie, writeCookie } from "../../runtime/cookies.ts";
import { find } from "../../runtime/dom.ts";
import { GetControllers } from "./controllers/list.ts";
import { converters, GetConvertersList, RefreshConverter } from "./converters/list.ts";
import type { ConverterRecord } from "./converters/record.ts";
import { showView } from "./page.ts";

const DeviceManagementTabCookie = "deviceManagementTab";
const COOKIE_DAYS = 365;
const CONTROLLERS_TAB = "controllers-list-view";

const backButton = find(".j-converters-back");

/** The button that has led the user to the controllers of one converter. */
let opener: HTMLElement | undefined;

export function startTabs(): void {
  const tabs = document.querySelectorAll<HTMLInputElement>('[name="toggle-device-management"]');
  // A click on the chosen one leads back from the controllers of one converter.
  for (const tab of tabs)
    tab.addEventListener("click", () => {
      writeCookie(DeviceManagementTabCookie, tab.value, COOKIE_DAYS);
      ChangeBoxControllersConverters(tab.value);
    });
  backButton.addEventListener("click", HideControllersBox);
  converters.onClick("j-btn-eye", ViewListControllers);

  const kept = readCookie(DeviceManagementTabCookie);
  for (const tab of tabs) if (tab.value === kept) tab.checked = true;
  ChangeBoxControllersConverters(kept);
}

function ChangeBoxControllersConverters(tab: string | undefined): void {
  if (tab === CONTROLLERS_TAB) showControllersBox();
  else showConvertersBox();
}

function showConvertersBox(): void {
  showView("converters");
  GetConvertersList();
}

function showControllersBox(): void {
  showView("controllers");
  backButton.hidden = true;
  GetControllers();
}

function ViewListControllers({ id }: ConverterRecord, button: HTMLElement): void {
  showView("controllers");
  GetControllers(id);
  opener = button;
  backButton.hidden = false;
  backButton.focus();
}

function HideControllersBox(): void {
  showView("converters");
  opener?.focus();
  void RefreshConverter();
}
