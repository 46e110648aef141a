import { endPauses } from "./connection.ts";
import { LANG_FILE } from "./language.ts";
import { Line } from "./lines.ts";
import { showToast } from "./messages.ts";

const LOGIN_PAGE = "/login.html";
const START_PAGE = "/index.html";

/** Dialogs, and boxes that are marked as editors, hold what somebody has typed. */
const EDITORS = "dialog[open], [data-editor]";

const line = new Line("warning");

/** Leads to the login, and from there back to this page. While something is being edited the page stays and says so. */
export function endSession(isPoll?: boolean): void {
  const isEditing = [...document.querySelectorAll(EDITORS)].some((editor) => editor.checkVisibility());
  if (!isEditing) {
    location.assign(`${LOGIN_PAGE}?page=${encodeURIComponent(location.pathname)}`);
    return;
  }
  const { sessionEnded } = LANG_FILE.frame;
  if (!line.isShown) line.show(`${sessionEnded} `, loginLink());
  if (!isPoll) showToast("error", sessionEnded);
}

/** Somebody has signed in meanwhile, in another tab. */
export function continueSession(): void {
  line.hide();
}

/** Where the login leads: to the page that asked for it. */
export function pageAfterLogin(): string {
  const page = new URLSearchParams(location.search).get("page") ?? "";
  return PAGES.includes(page) ? page : START_PAGE;
}

function loginLink(): HTMLAnchorElement {
  const link = document.createElement("a");
  Object.assign(link, { href: LOGIN_PAGE, target: "_blank", textContent: LANG_FILE.loginPage.signIn });
  // Whoever comes back has signed in: the page needn't wait for its next poll to see it.
  addEventListener("focus", endPauses, { once: true });
  return link;
}
