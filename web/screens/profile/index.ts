/*
 * Shows the user's own data in one form and changes the password through another. The handlers are
 * attached while GetUserInfo still waits for the data, and the info box is released only after it
 * has been filled. Saving the data and deleting the picture both hand on getAuthorizedUserInfo as
 * the refresh, whereas a new password refills its own form with nothing.
 */
import "./index.css";
import { whileBusy } from "../../runtime/busy.ts";
import { runCommand } from "../../runtime/command.ts";
import { find, onClick } from "../../runtime/dom.ts";
import { Form, type Typed } from "../../runtime/forms.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { anyText, longEnough } from "../../runtime/readers.ts";
import { askForUser, getAuthorizedUserInfo } from "../../runtime/user.ts";
import { deletePicture, initInputFileListeners, pictureOf, showAvatar } from "../../widgets/picture.ts";

const SHORTEST_PASSWORD = 3;

const picture = find(".j-avatar-row");

const infoBox = find(".j-user-info");
const info = new Form(infoBox, {
  "full-name": anyText,
  "short-name": anyText,
  email: anyText,
});

/**
 * Only the new password has to pass longEnough. The repeated one is compared with it in
 * ChangePassword.
 */
const passwords = new Form(find(".j-user-password"), {
  "current-password": anyText,
  "new-password": longEnough(SHORTEST_PASSWORD),
  "reenter-password": anyText,
});

document.addEventListener("lang-ready", () => {
  initInputFileListeners();
  void GetUserInfo();
  info.onSubmit(ChangeInfo);
  passwords.onSubmit(ChangePassword);
  onClick(find(".j-user-avatar-delete"), DeleteUserAvatar);
});

async function GetUserInfo(): Promise<void> {
  const { fullName, shortName, email, imgDist, user } = await askForUser();
  info.fill({ "full-name": fullName, "short-name": shortName, email });
  showAvatar(picture, imgDist);
  checkIsRootUser(user);
  // Saved before that, it would have emptied the names.
  infoBox.inert = false;
}

/** The built-in administrator has neither names nor a picture. */
function checkIsRootUser(login: string | null): void {
  // Sets `hidden` either way, so for a login other than "root", null included, the boxes are
  // shown.
  for (const box of [".j-avatar-box", ".j-full-name-box", ".j-short-name-box"])
    find(box).hidden = login === "root";
}

async function ChangeInfo(typed: Typed<typeof info>, button: HTMLElement): Promise<void> {
  const { "full-name": fullName, "short-name": shortName, email } = typed;
  // The picture has to be read before the request, which carries it along with the texts. Those
  // were taken at the submit, so typing during the wait doesn't change what is sent.
  const avatar = await whileBusy(button, () => pictureOf(picture));
  void runCommand({
    url: "user/info",
    method: "PUT",
    data: { fullName, shortName, email, avatar },
    button,
    refresh: getAuthorizedUserInfo,
  });
}

function DeleteUserAvatar(button: HTMLElement): void {
  deletePicture(picture, "user/avatar/delete", button, getAuthorizedUserInfo);
}

function ChangePassword(typed: Typed<typeof passwords>, button: HTMLElement): void {
  const { "current-password": old, "new-password": changed, "reenter-password": reenter } = typed;
  if (changed !== reenter) {
    // The mismatch is shown at the repeated field, and no request goes out.
    passwords.refuse("reenter-password", LANG_FILE.message.error.PASSWORDS_NOT_MATCH);
    return;
  }
  void runCommand({
    url: "user/password",
    method: "PUT",
    data: { password: { old, new: changed, reenter } },
    button,
    refresh: () => passwords.fill(),
  });
}
