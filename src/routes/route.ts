import type { Request, RequestHandler } from "express";
import { __ResponseAction, __SystemMessage } from "../core/global.ts";
import type { MessageKey } from "../core/systemLogMessage.ts";
import { HttpRestResponse } from "../utils/response.ts";

/** What a route has to say: the message that names the outcome, and what comes with it. */
export interface Answer {
  key: MessageKey;
  /** Follows the text of the message, in the reply and in the journal. */
  details?: string;
  data?: unknown;
}

/** Where the outcome of a route is written down. An exception always reaches the journal. */
type Journal = "always" | "failures" | "exceptions";

/**
 * The frame of every route: makes the message, runs the operation, writes the journal and answers. A route says
 * only what differs.
 */
export function route(
  module: string,
  subModule: string,
  journal: Journal,
  operation: (request: Request) => Answer | Promise<Answer>,
): RequestHandler {
  return async (request, _response, next) => {
    const user = request.user?.login || "-";
    const message = __ResponseAction.makeByProps("DEFAULT_MESSAGE", { module, subModule, user });
    let data: unknown = {};
    try {
      const answer = await operation(request);
      message.assign(__SystemMessage[answer.key]);
      message.updateMessage(message.message + (answer.details ?? ""));
      data = answer.data ?? {};
      if (journal === "always" || (journal === "failures" && message.code !== 200))
        __ResponseAction.systemLog(message);
    } catch (error) {
      message.assign(__SystemMessage.UNEXPTED_ERROR);
      message.updateMessage((error as Error).message);
      __ResponseAction.systemLog(message);
    }
    next(new HttpRestResponse(message.code, message.message, message.name, data));
  };
}
