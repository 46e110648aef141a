/*
 * Asks the server who is signed in and which version runs, and writes the answers into elements of
 * the page. The header's request is repeated until it is answered, while the version and the check
 * for a signed-in user are asked for once and quietly. Elements that a page lacks are passed over.
 */
import type { OwnAccount } from "../../src/routes/users.ts";
import { LANG_FILE, textUnder } from "./language.ts";
import { LatestAnswer } from "./latest.ts";
import { askUntilAnswered } from "./polls.ts";
import { QueryAjax, type Reply } from "./requests.ts";
import { trunc } from "./text.ts";

const NAME_LENGTH = 15;

const answers = new LatestAnswer();

export function askForUser(): Promise<OwnAccount> {
  return askUntilAnswered("user");
}

/** Fills in who is signed in, in the header. */
export async function getAuthorizedUserInfo(): Promise<void> {
  // Taken before the request, so that an answer that has been overtaken by a later call writes
  // nothing.
  const isLatest = answers.poll();
  const { user, fullName, shortName, imgDist, role } = await askForUser();
  if (!isLatest()) return;
  // `||` passes over empty names as well as missing ones.
  write(".j-system-user-name", trunc(shortName || fullName || user || "", NAME_LENGTH));
  const roles = LANG_FILE.systemUser?.managementUser?.role;
  // A role without a text shows "-"; no role empties the place.
  write(".j-system-user-role", role ? (textUnder(roles, role) ?? "-") : "");
  const avatar = document.querySelector<HTMLElement>(".j-system-user-avatar");
  // encodeURI turns a double quote into %22, so the path can't end the quoted url() early.
  if (avatar) avatar.style.backgroundImage = imgDist ? `url("${encodeURI(imgDist)}")` : "";
}

/** Fills in the version, in the footer. */
export async function getVersionInfo(): Promise<void> {
  const { ok, reply } = await QueryAjax<{ version: string; snapshot: string }>({
    url: "version",
    method: "GET",
    isQuiet: true,
  });
  const link = document.querySelector<HTMLElement>("#version-program-j");
  if (!ok || !link) return;
  link.textContent = reply.data ? `v${reply.data.version}` : "version";
  link.title = reply.data?.snapshot ?? "";
}

/** The answer to whether somebody is signed in already. */
export async function redirectAuthorizedUserToIndex(
  callback: (reply: Reply<OwnAccount> | false) => void,
): Promise<void> {
  const { ok, reply } = await QueryAjax<OwnAccount>({ url: "user", method: "GET", isQuiet: true });
  // A failed request hands over false instead of its reply.
  callback(ok && reply);
}

function write(selector: string, text: string): void {
  const element = document.querySelector(selector);
  if (element) element.textContent = text;
}
