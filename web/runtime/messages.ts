import { putOnBoard } from "./boards.ts";
import { LANG_FILE, textUnder } from "./language.ts";

const SHOWN_MS = 2500;
/** A message of two sentences has to be read before it goes. */
const READING_MS = 60;
export const UNTIL_CLOSED = Number.POSITIVE_INFINITY;

/** What the pages know of the outcome of a request before the server has said anything. */
export const DEFAULT_MESSAGE = "DEFAULT_MESSAGE";

type ToastType = "success" | "error";
type MessageGroup = "ok" | "error" | "timeout" | "parsererror";

export interface Telling {
  /** What the message is about, such as the name of a door. */
  about?: string;
  /** Nobody may overlook the message: it stays until somebody closes it. */
  isUrgent?: boolean;
}

/** A toast with the text that the dictionary has for a message code. */
export function ShowMessage(
  type: ToastType,
  code: string | number = DEFAULT_MESSAGE,
  group: MessageGroup = "error",
  { about, isUrgent }: Telling = {},
): void {
  const text = messageText(LANG_FILE.message, code, group);
  showToast(type, about ? `${about}: ${text}` : text, isUrgent ? UNTIL_CLOSED : undefined);
}

export function showToast(
  type: ToastType,
  text: string,
  shownMs = Math.max(SHOWN_MS, text.length * READING_MS),
): void {
  const toast = document.createElement("div");
  toast.className = `toast-message is-${type}`;
  toast.append(text);
  putOnBoard("toast-board", toast);
  if (shownMs === UNTIL_CLOSED) toast.append(closeButton(() => toast.remove()));
  else setTimeout(() => toast.remove(), shownMs);
}

function closeButton(close: () => void): HTMLElement {
  const button = document.createElement("button");
  button.type = "button";
  button.className = "btn-close btn-close-white";
  button.ariaLabel = LANG_FILE.close;
  button.addEventListener("click", close);
  return button;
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
