import type { Request, RequestHandler, Response } from "express";
import { __ResponseAction } from "../../core/global.ts";
import { ModuleLog } from "../../core/moduleLog.ts";
import { type Outcome, Refusal } from "../../core/outcome.ts";
import type { SMess } from "../../core/responseAction.ts";
import { Log } from "../../utils/logger.ts";
import { HttpRestResponseBySM } from "../../utils/response.ts";
import { loginOf } from "./read.ts";

export { answerTo, because, labelled, reasonOf, withStatus } from "../../core/outcome.ts";

const log = new Log("ROUTES", process.env.ROUTES_LOG_LEVEL);

/** What a route has to say: the outcome of its operation, and the manner in which it is told. */
export interface Answer extends Outcome {
  /** The status of the reply, where it isn't that of the message. */
  status?: number;
  /** Replies instead of the usual envelope: with a page to go to, a file, the bare record of a table. */
  reply?: (response: Response, message: SMess) => void;
  /** Overrules, for this outcome, what the route says about the journal. */
  journal?: boolean;
}

/** Which outcomes are written down. An exception always reaches the journal. */
type Extent = "always" | "failures" | "exceptions";

interface Logs {
  journal: Extent;
  /** The console and the daily file. */
  console?: Extent;
  /** The name in the logs, where it isn't the login of the request's user. */
  user?: string;
}

interface Frame {
  /** Takes cookies. The reply itself is written by the frame. */
  response: Response;
  /** Writes down what happened on the way. */
  journal: (interim: Answer) => void;
}

type Operation = (request: Request, frame: Frame) => Answer | Promise<Answer>;

/**
 * What all routes have in common: it runs the operation, makes the message of its outcome, writes the logs and
 * replies. A route says only what differs.
 */
export function route(
  module: string,
  subModule: string,
  logs: Extent | Logs,
  operation: Operation,
): RequestHandler {
  const { journal, console, user }: Logs = typeof logs === "string" ? { journal: logs } : logs;
  return async (request, response, next) => {
    const log = new ModuleLog(module, user ?? loginOf(request));
    const note = (interim: Answer) => __ResponseAction.systemLog(log.message(subModule, interim));
    const answer = await run(operation, request, { response, journal: note });
    const message = log.message(subModule, answer);
    message.code = answer.status ?? message.code;
    const isDue = (extent?: Extent) => extent === "always" || (extent === "failures" && message.code !== 200);
    if (answer.journal ?? isDue(journal)) __ResponseAction.systemLog(message);
    if (isDue(console)) __ResponseAction.consoleLog(message);
    if (answer.reply) answer.reply(response, message);
    else next(new HttpRestResponseBySM(message));
  };
}

async function run(operation: Operation, ...args: Parameters<Operation>): Promise<Answer> {
  try {
    return await operation(...args);
  } catch (error) {
    if (error instanceof Refusal) return error.outcome;
    log.error(error);
    return { key: "UNEXPTED_ERROR", text: (error as Error).message, journal: true };
  }
}
