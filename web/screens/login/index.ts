import "./index.css";
import { whileBusy } from "../../runtime/busy.ts";
import { writeCookie } from "../../runtime/cookies.ts";
import { checkLangInSystem } from "../../runtime/language.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { redirectAuthorizedUserToIndex } from "../../runtime/user.ts";

const START_PAGE = "/index.html";

void redirectAuthorizedUserToIndex((reply) => {
  if (reply) location.assign(START_PAGE);
});

document.addEventListener("lang-ready", () => {
  const button = document.querySelector<HTMLElement>("#login-user");
  button?.addEventListener("click", () => void whileBusy(button, LoginUser));
  document.querySelector<HTMLElement>("#login")?.focus();
  document.addEventListener("keydown", (event) => {
    if (event.key !== "Enter") return;
    event.preventDefault();
    button?.click();
  });
});

async function LoginUser(): Promise<void> {
  const { ok, reply } = await QueryAjax<{ lang: string | null }>({
    url: "login",
    method: "POST",
    data: { login: typed("login"), password: typed("password") },
  });
  if (!ok) return;
  const lang = reply.data?.lang;
  if (lang) {
    checkLangInSystem(lang);
    writeCookie("lang", lang);
  }
  location.assign(START_PAGE);
}

function typed(field: string): string | undefined {
  return document.querySelector<HTMLInputElement>(`.j-login-form [name="${field}"]`)?.value;
}
