import { confirmActivateFire, confirmDeactivateFire } from "../../lang/ru.json";
import { whileBusy } from "./busy.ts";
import { pause } from "./connection.ts";
import { LANG_FILE } from "./language.ts";
import { LatestAnswer } from "./latest.ts";
import type { Telling } from "./messages.ts";
import { Poll } from "./polls.ts";
import { QueryAjax } from "./requests.ts";
import { rename } from "./tips.ts";

const POLL_MS = 5000;
const FOLLOW_MS = 1000;

/** A dictionary that is older than the questions lacks them. */
const questions = { confirmActivateFire, confirmDeactivateFire };

/** True while the server last said that there is a fire; undefined before it has said anything. */
export let FIRE_MODE_LOCK: boolean | undefined;

type Mode = "NORMAL" | "FIRE";

interface FireState {
  mode: Mode;
  /** Who ends a fire sends it back, so that he ends none that he hasn't seen. */
  updatedAt?: number;
  /** How many doors haven't confirmed in a fire that they are unlocked. */
  stillLocked?: number;
  /** How many doors are still open after it: the server has restarted, or they haven't heard of the end. */
  stillEvacuated?: number;
  /** How many doors nobody but their own fire inputs holds open. */
  heldByInputs?: number;
}

let mode: Mode = "NORMAL";
let updatedAt: number | undefined;
/** The doors that don't follow the mode yet. */
let lateDoors = 0;
const answers = new LatestAnswer();

export function startFireMode(): void {
  const button = document.querySelector<HTMLElement>("#j-btn-fire");
  if (!button) return;
  button.addEventListener("click", () => void switchMode(button));
  const end = document.querySelector<HTMLElement>(".fire-bar button");
  end?.addEventListener("click", () => void endEvacuation(button, end));
  document.addEventListener("click", (event) => {
    // An open dialog takes the clicks of everything around it, and a fire doesn't wait until it's closed.
    const { target } = event;
    if (target instanceof HTMLDialogElement && !isOver(target, event) && isOver(button, event))
      button.click();
  });
  // Whichever request has noticed it: the mode isn't asked for again until the server is back.
  document.addEventListener("connection-lost", () => draw(button, undefined));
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
  const { ok, reply } = await QueryAjax<FireState>({
    url: "mode",
    method: "GET",
    defaultMessage: "MESSAGE_GET_ERROR_FIRE",
    isPoll,
  });
  if (isLatest()) {
    draw(button, ok ? (reply.data?.mode ?? "NORMAL") : undefined);
    if (ok) drawBar(reply.data ?? {});
    if (ok) updatedAt = reply.data?.updatedAt;
  }
  return ok;
}

/** What has been said of the doors stays while the server says nothing. */
function drawBar({ stillLocked = 0, stillEvacuated = 0, heldByInputs = 0 }: Partial<FireState>): void {
  lateDoors = stillLocked + stillEvacuated;
  document.body.classList.toggle("has-open-doors", stillEvacuated > 0);
  document.body.classList.toggle("has-held-doors", heldByInputs > 0);
  const text = document.querySelector(".fire-bar span");
  const { frame } = LANG_FILE;
  const words =
    (stillEvacuated > 0 && frame.evacuationLeft) ||
    (stillLocked > 0 && frame.fireModeBegins) ||
    (heldByInputs > 0 && frame.heldByInputs) ||
    frame.fireMode;
  const news = words.replace("_COUNT_", String(lateDoors || heldByInputs));
  // Whoever listens to the page hears each text once.
  if (text && text.textContent !== news) text.textContent = news;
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
  const about = wanted === "FIRE" ? LANG_FILE.activeFire : LANG_FILE.deactivateFire;
  if (await order(wanted, button, { about, isUrgent: true })) draw(button, wanted);
  await watchDoors(button);
}

/** Locks the doors that an earlier fire has left open. */
async function endEvacuation(button: HTMLElement, end: HTMLElement): Promise<void> {
  if (!confirm(LANG_FILE.frame.confirmEndEvacuation)) return;
  await order("NORMAL", end, { about: LANG_FILE.frame.endEvacuation });
  await watchDoors(button);
}

/** Sends a mode. Whoever begins a fire, or is refused for a new one, has seen that fire with the answer. */
async function order(wanted: Mode, button: HTMLElement, telling: Telling): Promise<boolean> {
  const request = {
    url: "mode",
    method: "POST",
    data: { mode: wanted, updatedAt },
    defaultMessage: "MESSAGE_ERROR_UPDATE_FIRE_MODE",
    ...telling,
  } as const;
  const { ok, reply } = await whileBusy(button, () => QueryAjax<FireState>(request));
  // An answer that is still to come tells of the mode before the switch.
  answers.end();
  updatedAt = reply?.data?.updatedAt ?? updatedAt;
  return ok;
}

/** Shows how the doors follow a switch, until they have or no more of them do. */
async function watchDoors(button: HTMLElement): Promise<void> {
  await showMode(button);
  for (let before = Number.POSITIVE_INFINITY; lateDoors > 0 && lateDoors < before; ) {
    before = lateDoors;
    await pause(FOLLOW_MS);
    await showMode(button, true);
  }
}
