import "./index.css";
import { whileBusy } from "../../runtime/busy.ts";
import { ShowMessage } from "../../runtime/messages.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { getAuthorizedUserInfo, type SignedInUser } from "../../runtime/user.ts";
import { dropPicture, initInputFileListeners, pictureOf, showAvatar } from "../../widgets/picture.ts";

const SHORTEST_PASSWORD = 3;

document.addEventListener("lang-ready", () => {
  initInputFileListeners();
  void GetUserInfo();
  on(".j-change-info", ChangeInfo);
  on(".j-user-avatar-delete", DeleteUserAvatar);
  on(".j-change-password", ChangePassword);
});

async function GetUserInfo(): Promise<void> {
  const { ok, reply } = await QueryAjax<SignedInUser>({ url: "user", method: "GET" });
  if (!ok || !reply.data) return;
  const { fullName, shortName, email, imgDist, user } = reply.data;
  field("full-name").value = fullName ?? "";
  field("short-name").value = shortName ?? "";
  field("email").value = email ?? "";
  showAvatar(avatarRow(), imgDist);
  checkIsRootUser(user);
}

/** The built-in administrator has neither names nor a picture. */
function checkIsRootUser(login: string | null): void {
  for (const box of document.querySelectorAll<HTMLElement>(
    ".j-avatar-box, .j-full-name-box, .j-short-name-box",
  ))
    box.hidden = login === "root";
}

async function ChangeInfo(): Promise<void> {
  const { ok, reply } = await QueryAjax({
    url: "user/info",
    method: "PUT",
    data: {
      fullName: field("full-name").value,
      shortName: field("short-name").value,
      email: field("email").value,
      avatar: pictureOf(avatarRow()),
    },
  });
  if (!ok) return;
  void getAuthorizedUserInfo();
  ShowMessage("success", reply.messageCode, "ok");
}

async function DeleteUserAvatar(): Promise<void> {
  const { ok } = await QueryAjax({ url: "user/avatar/delete", method: "DELETE" });
  if (!ok) return;
  dropPicture(avatarRow());
  void getAuthorizedUserInfo();
}

async function ChangePassword(): Promise<void> {
  const fields = ["current-password", "new-password", "reenter-password"].map(field);
  const [old, changed, reenter = ""] = fields.map(({ value }) => value.trim());
  if (changed !== reenter || reenter.length < SHORTEST_PASSWORD) {
    ShowMessage("error", "PASSWORDS_NOT_MATCH");
    return;
  }
  const { ok, reply } = await QueryAjax({
    url: "user/password",
    method: "PUT",
    data: { password: { old, new: changed, reenter } },
  });
  if (!ok) return;
  ShowMessage("success", reply.messageCode, "ok");
  for (const { form } of fields) form?.reset();
}

/** Runs the work of a button with its busy mark. */
function on(selector: string, work: () => Promise<void>): void {
  const button = document.querySelector<HTMLElement>(selector);
  button?.addEventListener("click", (event) => {
    event.preventDefault();
    void whileBusy(button, work);
  });
}

function field(name: string): HTMLInputElement {
  return document.querySelector(`[name="${name}"]`) as HTMLInputElement;
}

function avatarRow(): Element {
  return document.querySelector(".j-avatar-row") as Element;
}
