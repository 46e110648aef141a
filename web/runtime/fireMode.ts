import { runCommand } from "./command.ts";
import { LANG_FILE } from "./language.ts";
import { LatestAnswer } from "./latest.ts";
import { Poll } from "./polls.ts";
import { QueryAjax } from "./requests.ts";
import { rename } from "./tips.ts";

const POLL_MS = 5000;

/** For a dictionary older than the questions. */
const questions = {
  confirmActivateFire: "Активировать режим пожара? Все двери и турникеты будут разблокированы.",
  confirmDeactivateFire: "Деактивировать режим пожара? Двери и турникеты вернутся к обычной работе.",
};

/** True while the server last said that there is a fire; undefined before it has said anything. */
export let FIRE_MODE_LOCK: boolean | undefined;

type Mode = "NORMAL" | "FIRE";

let mode: Mode = "NORMAL";
const answers = new LatestAnswer();

export function startFireMode(): void {
  const button = document.querySelector<HTMLElement>("#j-btn-fire");
  if (!button) return;
  button.addEventListener("click", () => void switchMode(button));
  document.addEventListener("click", (event) => {
    // An open dialog takes the clicks of everything around it, and a fire doesn't wait until it's closed.
    const { target } = event;
    if (target instanceof HTMLDialogElement && !isOver(target, event) && isOver(button, event))
      button.click();
  });
  void showMode(button);
  void new Poll(
    () => showMode(button, true),
    () => POLL_MS,
  ).start();
}

function isOver(element: Element, { clientX, clientY }: MouseEvent): boolean {
  const { left, right, top, bottom } = element.getBoundingClientRect();
  return clientX >= left && clientX <= right && clientY >= top && clientY <= bottom;
}

async function showMode(button: HTMLElement, isPoll = false): Promise<boolean> {
  const isLatest = answers.poll();
  const { ok, reply } = await QueryAjax<{ mode: Mode }>({
    url: "mode",
    method: "GET",
    defaultMessage: "MESSAGE_GET_ERROR_FIRE",
    isPoll,
  });
  if (isLatest()) draw(button, ok ? (reply.data?.mode ?? "NORMAL") : undefined);
  return ok;
}

/** Without a known mode the button offers what can't wait. */
function draw(button: HTMLElement, known: Mode | undefined): void {
  mode = known ?? "NORMAL";
  const isFire = mode === "FIRE";
  if (known) {
    FIRE_MODE_LOCK = isFire;
    document.body.classList.toggle("fire-mode-lock", isFire);
  }
  const { activeFire, deactivateFire, noInfoFire } = LANG_FILE;
  rename(button, known ? (isFire ? deactivateFire : activeFire) : noInfoFire);
  button.dataset.state = known ?? "UNKNOWN";
}

async function switchMode(button: HTMLElement): Promise<void> {
  const key = mode === "NORMAL" ? "confirmActivateFire" : "confirmDeactivateFire";
  if (!confirm(LANG_FILE[key] ?? questions[key])) return;
  const wanted = mode === "NORMAL" ? "FIRE" : "NORMAL";
  const done = await runCommand({
    url: "mode",
    method: "POST",
    data: { mode: wanted },
    defaultMessage: "MESSAGE_ERROR_UPDATE_FIRE_MODE",
    about: wanted === "FIRE" ? LANG_FILE.activeFire : LANG_FILE.deactivateFire,
    isUrgent: true,
    button,
    message: null,
  });
  // An answer that is still to come tells of the mode before the switch.
  answers.end();
  if (done) draw(button, wanted);
  await showMode(button);
}
