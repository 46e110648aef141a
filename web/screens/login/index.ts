/*
 * Signs the user in and moves on to the page meant to follow. The form is built and focused at
 * once, but its handler waits for the texts, so a submit that comes before them is remembered and
 * repeated. Whoever is already signed in is sent on without the form.
 */
import "./index.css";
import { runCommand } from "../../runtime/command.ts";
import { find } from "../../runtime/dom.ts";
import { Form, Refusal, type Typed } from "../../runtime/forms.ts";
import { LANG_FILE, languageAfterLogin, textUnder } from "../../runtime/language.ts";
import { pageAfterLogin } from "../../runtime/session.ts";
import { redirectAuthorizedUserToIndex } from "../../runtime/user.ts";

/** Blanks are part of a password. */
const asTyped = (typed: string) => typed || new Refusal(LANG_FILE.field.empty);

const box = find(".j-login-form");
const form = new Form(box, { login: asTyped, password: asTyped });

// Whoever signs in every day types at once, and may be quicker than the texts of the page.
form.field("login").focus();
let isEarly = false;
// Only notes that a submit took place; what was typed stays in the fields and is read later.
box.addEventListener("submit", () => {
  isEarly = true;
});

void redirectAuthorizedUserToIndex((reply) => {
  if (reply) location.assign(pageAfterLogin());
});

// The handler must be attached before the click, or the repeated submit would find nobody to take
// it.
document.addEventListener("lang-ready", () => {
  showRefusal();
  form.onSubmit(LoginUser);
  if (isEarly) find("#login-user").click();
});

/** Why a login link has led here. */
function showRefusal(): void {
  // The code from the address only picks a text. Without a code, or with one the dictionary lacks,
  // the notice stays hidden.
  const refusal = new URLSearchParams(location.search).get("refusal");
  const text = textUnder(LANG_FILE.message?.error, refusal);
  const notice = find(".j-refusal", box);
  notice.hidden = !text;
  notice.textContent = text ?? "";
}

async function LoginUser(data: Typed<typeof form>, button: HTMLElement): Promise<void> {
  const request = { url: "login", method: "POST", data } as const;
  const reply = await runCommand<{ lang: string | null }>({ ...request, button, message: null });
  if (!reply) return;
  // The language is handed over before the page is left, so that it's settled when the next one
  // loads.
  languageAfterLogin(reply.data?.lang);
  location.assign(pageAfterLogin());
}
