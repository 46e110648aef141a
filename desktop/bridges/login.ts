import { ipcRenderer } from "electron";
import { type Login, STORED_LOGIN, TYPED_LOGIN } from "./messages.ts";

const LOGIN_PAGE = "/login.html";
const LOGIN_BUTTON_ID = "login-user";
const FILL_INTERVAL_MS = 200;
const FILL_DURATION_MS = 5000;

// Every page of the window loads this script.
if (location.pathname === LOGIN_PAGE)
  addEventListener("DOMContentLoaded", () => {
    void fillSavedCredentials();
    watchLoginSubmit();
  });

/** The page makes its fields anew when its texts have come, so each is filled as it turns up, until somebody types. */
async function fillSavedCredentials(): Promise<void> {
  const stored: Login | undefined = await ipcRenderer.invoke(STORED_LOGIN);
  if (!stored?.login) return;
  const end = Date.now() + FILL_DURATION_MS;
  let hasTyped = false;
  document.addEventListener("input", () => (hasTyped = true), { capture: true, once: true });
  const timer = setInterval(() => {
    if (hasTyped || Date.now() > end) return clearInterval(timer);
    fill("login", stored.login);
    if (stored.password) fill("password", stored.password)?.focus();
  }, FILL_INTERVAL_MS);
}

/** Answers the field when it is filled now. */
function fill(name: keyof Login, value: string): HTMLInputElement | undefined {
  const input = field(name);
  if (!input || input.dataset.vemoFilled) return undefined;
  input.value = value;
  input.dataset.vemoFilled = "1";
  return input;
}

/** Comes before the page's own handlers, while the fields hold what was typed. */
function watchLoginSubmit(): void {
  const onLoginButton = ({ target }: Event) =>
    target instanceof Element && target.closest(`#${LOGIN_BUTTON_ID}`) !== null;
  document.addEventListener("click", (event) => onLoginButton(event) && sendCandidate(), true);
  document.addEventListener("keydown", (event) => event.key === "Enter" && sendCandidate(), true);
}

function sendCandidate(): void {
  const login = field("login")?.value;
  const password = field("password")?.value;
  if (login && password !== undefined) ipcRenderer.send(TYPED_LOGIN, { login, password } satisfies Login);
}

function field(name: keyof Login): HTMLInputElement | null {
  return document.querySelector<HTMLInputElement>(`input[name="${name}"]`);
}
