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
  const toast = document.createElement("div");
  toast.className = `toast-message is-${type}`;
  toast.textContent = messageText(LANG_FILE.message, code, group);
  board?.append(toast);
  raiseBoard(board?.parentElement);
  setTimeout(() => toast.remove(), SHOWN_MS);
}

const board = document.querySelector<HTMLElement>(".toast-board");

/** An open dialog hides the rest of the page from screen readers too, so the toasts move into it. */
function raiseBoard(parent: Element | null | undefined): void {
  if (!board || !parent) return;
  if (board.parentElement !== parent) parent.append(board);
  board.hidePopover();
  board.showPopover();
}

document.addEventListener(
  "toggle",
  ({ target }) => {
    if (!(target instanceof HTMLDialogElement)) return;
    raiseBoard([...document.querySelectorAll("dialog:modal")].at(-1) ?? document.body);
  },
  { capture: true },
);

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
