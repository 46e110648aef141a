import "./styles/index.css";
import { startBoards } from "./boards.ts";
import { startCards } from "./cards.ts";
import { startDialogs } from "./dialogs.ts";
import { openMenuByPointing, startDropdowns } from "./dropdowns.ts";
import { fetchFile } from "./files.ts";
import { startFireMode } from "./fireMode.ts";
import { startForms } from "./forms.ts";
import { loadLanguage, showLanguage, startLanguageSelect } from "./language.ts";
import { buildMenu, isAdministrator, loadRoleMenu, mayCall } from "./menu.ts";
import { startMenuFolding } from "./menuFolding.ts";
import { startPushedControls } from "./pushedControls.ts";
import { startRequests } from "./requests.ts";
import { getSystemSettings } from "./settings.ts";
import { startInputGuard } from "./strayInput.ts";
import { startSwatches } from "./swatches.ts";
import { startTheme } from "./theme.ts";
import { startTips } from "./tips.ts";
import { getAuthorizedUserInfo, getVersionInfo } from "./user.ts";
import { startSelectingValues } from "./values.ts";

document.body.classList.remove("no-js");
startRequests();
startBoards();
startInputGuard();
startPushedControls();
startDialogs();
startForms();
startSelectingValues();
startCards();
startDropdowns();
startTips();
startSwatches();
startLanguageSelect();
void start();

/** Every script of the page waits for "lang-ready": then settings, header, menu and texts are in place. */
async function start(): Promise<void> {
  const header = document.querySelector("#header-box");
  const menu = document.querySelector("#headerMenuCollapse");
  const language = loadLanguage();
  if (header && menu) {
    const inHeader = loadHeader(header, language);
    await Promise.all([getSystemSettings(), inHeader, loadMenu(menu, inHeader)]);
  }
  document.dispatchEvent(new Event("header-box-ready"));
  await language;
  showLanguage();
  document.dispatchEvent(new Event("lang-ready"));
  // By now every script has drawn what it can draw without the server.
  document.querySelector("#fakeLoader")?.remove();
}

document.addEventListener("lang-ready", () => {
  const thisYear = document.querySelector(".j-notice-year");
  if (thisYear) thisYear.textContent = `-${new Date().getFullYear()}`;
});

/** The fire button is in it, which waits for nothing but its texts. */
async function loadHeader(box: Element, language: Promise<void>): Promise<void> {
  const template = fetchTemplate("header-container");
  await language;
  box.innerHTML = await template;
  showLanguage();
  startFireMode();
  startTheme();
  void getAuthorizedUserInfo().then(getVersionInfo);
}

async function loadMenu(box: Element, header: Promise<void>): Promise<void> {
  const [template] = await Promise.all([fetchTemplate("menu-container"), loadRoleMenu(), header]);
  box.innerHTML = template;
  buildMenu(box);
  offerAccounts();
  restrictFireButtons();
  showLanguage();
  openMenuByPointing();
  startMenuFolding();
}

function fetchTemplate(name: string): Promise<string> {
  return fetchFile(`/html-model/${name}.html`);
}

/** The fire buttons are there before the role is known: who may raise the alarm mustn't wait for it. */
function restrictFireButtons(): void {
  if (mayCall("POST /mode")) return;
  for (const button of document.querySelectorAll("#j-btn-fire, .fire-bar button")) button.remove();
}

/** The template hides what only administrators may open until the role of the user is known. */
function offerAccounts(): void {
  const link = document.querySelector<HTMLElement>('#header-box a[href="/system-users.html"]');
  if (isAdministrator()) link?.removeAttribute("hidden");
  else link?.remove();
}
