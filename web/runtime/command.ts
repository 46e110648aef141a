import { whileBusy, whileSaving } from "./busy.ts";
import type { Opening } from "./dialogs.ts";
import { ShowMessage } from "./messages.ts";
import { QueryAjax, type Reply, type RequestParameters } from "./requests.ts";

export interface Command<T> extends RequestParameters {
  /** What the user has clicked. It takes no other click until all is done. A choice that counts at once has none. */
  button?: HTMLElement;
  /** The message code of a failure that the server reports as a success. */
  failure?: (reply: Reply<T>) => string | undefined;
  /** Marks what the server can't take. Its message is shown besides. */
  refused?: (code: Reply["messageCode"]) => unknown;
  /** Tells of the success: the code of the reply, unless another is given. Null for no message. */
  message?: string | null;
  /** Where the command was given. A success closes it, but no later opening. */
  opening?: Opening;
  /** Brings up to date what the command has changed. */
  refresh?: () => unknown;
}

/** Sends what the user asked for, and sees it through. The reply, or nothing after a failure. */
export function runCommand<T = unknown>(command: Command<T>): Promise<Reply<T> | undefined> {
  const { button, failure, refused, message, opening, refresh, ...request } = command;
  const send = async () => {
    const { ok, reply } = await QueryAjax<T>(request);
    if (!ok) {
      refused?.(reply?.messageCode);
      return undefined;
    }
    const { about } = request;
    const refusal = failure?.(reply);
    if (refusal) {
      ShowMessage("error", refusal, "error", { about });
      return undefined;
    }
    if (message !== null) ShowMessage("success", message ?? reply.messageCode, "ok", { about });
    if (opening?.isOpen()) opening.close();
    const refreshed = refresh?.();
    // The button of an editor serves the next record by now, which doesn't wait for the list.
    if (!opening) await refreshed;
    return reply;
  };
  // The button of a form that was left meanwhile serves the next record.
  if (!button || opening?.isOpen() === false) return send();
  return opening ? whileSaving(button, send) : whileBusy(button, send);
}
