import { LANG_FILE, textUnder } from "./language.ts";

const SHOWN_MS = 2500;

/** What the pages know of the outcome of a request before the server has said anything. */
export const DEFAULT_MESSAGE = "DEFAULT_MESSAGE";

export type MessageGroup = "ok" | "error" | "timeout" | "parsererror";

/** A toast with the text that the dictionary has for a message code. */
export function ShowMessage(
  type: "success" | "error",
  code: string | number = DEFAULT_MESSAGE,
  group: MessageGroup = "error",
): void {
  ShowText(type, messageText(LANG_FILE.message, code, group));
}

/** A toast with a text of its own. */
export function ShowText(type: "success" | "error", text: string, shownMs = SHOWN_MS): void {
  const toast = document.createElement("div");
  toast.className = `toast-message is-${type}`;
  toast.textContent = text;
  const board = document.querySelector<HTMLElement>(".toast-board");
  board?.append(toast);
  if (board) raise(board);
  setTimeout(() => toast.remove(), shownMs);
}

/** An open dialog hides the rest of the page, from screen readers too, so the toasts move into it. */
export function startToasts(): void {
  const board = document.querySelector<HTMLElement>(".toast-board");
  const follow = ({ target }: Event) => {
    if (!board || !(target instanceof HTMLDialogElement)) return;
    const dialogs = [...document.querySelectorAll("dialog:modal")];
    (dialogs.at(-1) ?? document.body).append(board);
    raise(board);
  };
  document.addEventListener("toggle", follow, { capture: true });
}

/** To the top of whatever lies above the page. */
function raise(board: HTMLElement): void {
  board.hidePopover();
  board.showPopover();
}

export function messageText(
  groups: Partial<Record<MessageGroup, object>> | undefined,
  code: string | number,
  group: MessageGroup,
): string {
  if (!groups) return "ERRORs";
  const text = textUnder(groups[group], code);
  // A refusal may have its only text among the successes.
  const isErrorCode = group === "error" && String(code).includes("_ERROR");
  return text ?? (isErrorCode ? textUnder(groups.ok, code) : undefined) ?? `#${code}`;
}
