import "./styles/index.css";
import { startBoards } from "./boards.ts";
import { startBusyButtons } from "./busy.ts";
import { startCards } from "./cards.ts";
import { startDialogs } from "./dialogs.ts";
import { startDropdowns } from "./dropdowns.ts";
import { fetchFile } from "./files.ts";
import { startFireMode } from "./fireMode.ts";
import { startForms } from "./forms.ts";
import { loadLanguage, showLanguage, startLanguageSelect } from "./language.ts";
import { buildMenu, isAdministrator, muteMissingPage } from "./menu.ts";
import { startMenuFolding } from "./menuFolding.ts";
import { startRequests } from "./requests.ts";
import { getSystemSettings } from "./settings.ts";
import { startSwatches } from "./swatches.ts";
import { startTheme } from "./theme.ts";
import { startTips } from "./tips.ts";
import { getAuthorizedUserInfo, getVersionInfo } from "./user.ts";

document.body.classList.remove("no-js");
startRequests();
startBoards();
startBusyButtons();
startDialogs();
startForms();
startCards();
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
    await Promise.all([getSystemSettings(), fetchInto(header, "header-container"), loadMenu(menu)]);
    finishHeader(header);
  }
  document.dispatchEvent(new Event("header-box-ready"));
  await language;
  showLanguage();
  document.dispatchEvent(new Event("lang-ready"));
  // By now every script has drawn what it can draw without the server.
  document.querySelector("#fakeLoader")?.remove();
}

document.addEventListener("lang-ready", () => {
  startTheme();
  startDropdowns();
  startMenuFolding();
  startFireMode();
  void getAuthorizedUserInfo().then(getVersionInfo);
  const thisYear = document.querySelector(".j-notice-year");
  if (thisYear) thisYear.textContent = `-${new Date().getFullYear()}`;
});

async function loadMenu(box: Element): Promise<void> {
  if (await fetchInto(box, "menu-container")) await buildMenu(box);
}

/** A template that the server hasn't got leaves its box empty. */
async function fetchInto(box: Element, template: string): Promise<boolean> {
  const reply = await fetchFile(`/html-model/${template}.html`);
  if (!reply.ok) return false;
  box.innerHTML = await reply.text();
  return true;
}

function finishHeader(header: Element): void {
  if (!isAdministrator()) header.querySelector('a[href="/system-users.html"]')?.remove();
  for (const link of header.querySelectorAll<HTMLAnchorElement>("a[href]")) muteMissingPage(link);
}
