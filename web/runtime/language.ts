import type en from "../../lang/en.json";
import { readCookie, writeCookie } from "./cookies.ts";
import { fetchFile } from "./files.ts";
import { fillTemplate } from "./template.ts";

type Dictionary = typeof en;

/** The dictionary as the server sent it. A pack of another make may lack texts. */
export let LANG_FILE = {} as Dictionary;
export let LANG_SYSTEM = globalThis.navigator?.language.split("-")[0] || "ru";
export let LANG_IN_SYSTEM = ["ru", "en"];
/** The language of dates, date pickers and calendars. */
export let LOCALIZATION_LANG = "en-gb";

const CHANGE_TIMEOUT_MS = 10_000;

/** Under it a tab keeps a language that was chosen before the sign-in. */
const CHOSEN_EARLY = "chosen-language";

/** The text under a key that comes from data, such as a status. */
export function textUnder(section: object | undefined, key: unknown): string | undefined {
  const name = String(key);
  return section && Object.hasOwn(section, name) ? section[name as never] : undefined;
}

export function startLanguageSelect(): void {
  document.addEventListener("change", ({ target }) => {
    if (target === select()) void changeLanguage((target as HTMLSelectElement).value);
  });
}

/** Chooses the language of the page and loads its texts. */
export async function loadLanguage(): Promise<void> {
  const kept = readCookie("lang");
  // It is nearly always this one, and everything waits for it.
  const keptFile = kept ? load<Dictionary>(`/langs/${encodeURIComponent(kept)}`) : undefined;
  const offered = await load<string[]>("/langs/");
  if (offered?.length) LANG_IN_SYSTEM = offered;
  LANG_SYSTEM = chosenLanguage(LANG_IN_SYSTEM, kept, LANG_SYSTEM);
  LOCALIZATION_LANG = LANG_SYSTEM === "en" ? "en-gb" : LANG_SYSTEM;
  const file = await (LANG_SYSTEM === kept ? keptFile : load<Dictionary>(`/langs/${LANG_SYSTEM}`));
  if (file) LANG_FILE = file;
}

/** Fills in the texts of the markup that is there so far. */
export function showLanguage(): void {
  document.documentElement.lang = LANG_SYSTEM;
  fillTemplate(document.body, LANG_FILE);
  const languages = select();
  if (!languages || languages.length) return;
  languages.append(...LANG_IN_SYSTEM.map((code) => new Option(code.toUpperCase(), code)));
  languages.value = LANG_SYSTEM;
}

function chosenLanguage(offered: readonly string[], cookie: string | undefined, ofBrowser: string): string {
  return [cookie, ofBrowser].find((code) => code && offered.includes(code)) ?? offered[0] ?? ofBrowser;
}

/** Turns to the first language of the server when it has no pack for this one. */
function checkLangInSystem(code: string): void {
  if (LANG_IN_SYSTEM.includes(code)) return;
  LANG_SYSTEM = LANG_IN_SYSTEM[0] ?? LANG_SYSTEM;
  void storeLanguage(LANG_SYSTEM);
}

/** Each language has its address, so that the browser may keep it; no other request of the pages is cached. */
async function load<T>(path: string): Promise<T | undefined> {
  const text = await fetchFile(path);
  return text ? JSON.parse(text).data : undefined;
}

/** The next page finds the choice in the cookie, also where nobody is signed in. */
async function changeLanguage(code: string): Promise<void> {
  document.documentElement.lang = code;
  writeCookie("lang", code);
  await storeLanguage(code);
  // Another choice may have been made meanwhile, which will reload the page itself.
  if (readCookie("lang") === code) location.reload();
}

/** What the account says, or else what was chosen on the way to it, becomes the language of both. */
export function languageAfterLogin(ofAccount: string | null | undefined): void {
  const chosen = sessionStorage.getItem(CHOSEN_EARLY);
  sessionStorage.removeItem(CHOSEN_EARLY);
  if (chosen) void storeLanguage(chosen);
  else if (ofAccount) {
    checkLangInSystem(ofAccount);
    writeCookie("lang", ofAccount);
  }
}

/** Stores it with the account of whoever is signed in. */
async function storeLanguage(lang: string): Promise<void> {
  const request = {
    method: "PUT",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ lang }),
    // The page may be left at once.
    keepalive: true,
    signal: AbortSignal.timeout(CHANGE_TIMEOUT_MS),
  };
  const reply = await fetch("/user/info", request).catch(() => undefined);
  if (reply?.status === 401) sessionStorage.setItem(CHOSEN_EARLY, lang);
}

function select(): HTMLSelectElement | null {
  return document.querySelector("#j-lang-system");
}
