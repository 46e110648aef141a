import "./index.css";
import { runCommand } from "../../runtime/command.ts";
import { writeCookie } from "../../runtime/cookies.ts";
import { find } from "../../runtime/dom.ts";
import { Form, Refusal, type Typed } from "../../runtime/forms.ts";
import { checkLangInSystem, LANG_FILE } from "../../runtime/language.ts";
import { pageAfterLogin } from "../../runtime/session.ts";
import { redirectAuthorizedUserToIndex } from "../../runtime/user.ts";

/** Blanks are part of a password. */
const asTyped = (typed: string) => typed || new Refusal(LANG_FILE.field.empty);

const box = find(".j-login-form");
const form = new Form(box, { login: asTyped, password: asTyped });

// Whoever signs in every day types at once, and may be quicker than the texts of the page.
form.field("login").focus();
let isEarly = false;
box.addEventListener("submit", () => {
  isEarly = true;
});

void redirectAuthorizedUserToIndex((reply) => {
  if (reply) location.assign(pageAfterLogin());
});

document.addEventListener("lang-ready", () => {
  form.onSubmit(LoginUser);
  if (isEarly) find("#login-user").click();
});

async function LoginUser(data: Typed<typeof form>, button: HTMLElement): Promise<void> {
  const request = { url: "login", method: "POST", data } as const;
  const reply = await runCommand<{ lang: string | null }>({ ...request, button, message: null });
  if (!reply) return;
  const lang = reply.data?.lang;
  if (lang) {
    checkLangInSystem(lang);
    writeCookie("lang", lang);
  }
  location.assign(pageAfterLogin());
}
